import { useState } from "react";

/** The open state of a picker inside a form. The picker closes when its form is hidden. */
export function useFormPickerState(isFormVisible: boolean) {
  const [isOpen, setOpen] = useState(false);
  if (isOpen && !isFormVisible) setOpen(false);
  return [isOpen, setOpen] as const;
}
