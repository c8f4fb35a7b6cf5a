import { type FocusEvent, useRef } from "react";

/**
 * Gives the focus back to the control that had it, when something outside a dialog has taken it, such as the end of the
 * click that has opened the dialog. The focus trap brings it back to the dialog as a whole only, where Enter does
 * nothing and Tab begins anew.
 */
export function useKeptFocus() {
  const latest = useRef<HTMLElement>(null);
  return ({ target, currentTarget, relatedTarget }: FocusEvent<HTMLElement>): void => {
    if (target !== currentTarget) latest.current = target;
    // The user has clicked beside the dialog's controls.
    else if (currentTarget.contains(relatedTarget)) latest.current = null;
    else latest.current?.focus();
  };
}
