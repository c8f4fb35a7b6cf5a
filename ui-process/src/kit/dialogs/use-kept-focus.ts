import { type FocusEvent, useRef } from "react";

/**
 * Gives the focus back to the control that had it, when something behind a dialog has taken it. The focus trap brings
 * it back to the dialog as a whole only, where Enter does nothing and Tab begins anew.
 */
export function useKeptFocus() {
  const latest = useRef<HTMLElement>(null);
  return ({ target, currentTarget, relatedTarget }: FocusEvent<HTMLElement>): void => {
    if (target !== currentTarget) latest.current = target;
    else if (relatedTarget && !currentTarget.contains(relatedTarget)) latest.current?.focus();
  };
}
