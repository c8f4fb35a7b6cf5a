import { useEffect, useState } from "react";

/** When the component goes and has left the focus nowhere, the focus returns to where it was before. */
export function useReturnedFocus(): void {
  const [opener] = useState(document.activeElement as HTMLElement | null);
  useEffect(
    () => () => {
      if (document.activeElement === document.body) opener?.focus({ preventScroll: true });
    },
    [opener],
  );
}
