import { useEffect, useRef } from "react";

/** When something that covered other controls goes and leaves the focus nowhere, the focus returns to where it was. */
export function useReturnedFocus(isShown = true): void {
  const opener = useRef<HTMLElement>(null);
  // Before the controls are covered, which takes the focus from them.
  if (isShown) opener.current ??= document.activeElement as HTMLElement | null;
  useEffect(() => {
    if (!isShown) return;
    return () => {
      if (document.activeElement === document.body) opener.current?.focus({ preventScroll: true });
      opener.current = null;
    };
  }, [isShown]);
}
