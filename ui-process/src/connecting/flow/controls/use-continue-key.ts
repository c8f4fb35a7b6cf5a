import { useEffect, useRef } from "react";

const ownersOfEnter =
  "button:not([role='radio']), a, [role='menuitem'], [role='menu'], [role='dialog'], textarea";

/**
 * Runs the page's default action on Enter. Only a key that was pressed for this page counts: one that is still held
 * from the page before would accept what nobody has read.
 */
export function useContinueKey(isActive: boolean, onContinue: () => void): void {
  const latest = useRef(onContinue);
  latest.current = onContinue;
  useEffect(() => {
    if (!isActive) return;
    const handleKey = (event: KeyboardEvent) => {
      const { key, repeat, defaultPrevented, altKey, ctrlKey, metaKey, shiftKey } = event;
      if (key !== "Enter" || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return;
      if ((event.target as Element).closest?.(ownersOfEnter)) return;
      // Else the key would also press the button that the next page gives the focus to.
      event.preventDefault();
      if (!repeat) latest.current();
    };
    addEventListener("keydown", handleKey);
    return () => removeEventListener("keydown", handleKey);
  }, [isActive]);
}
