import { useFlowKeys } from "./use-flow-keys.ts";

const ownersOfEnter =
  "button:not([role='radio']), a, [role='menuitem'], [role='menu'], [role='dialog'], textarea";

/**
 * Runs the page's default action on Enter. Only a key that was pressed for this page counts: one that is still held
 * from the page before would accept what nobody has read.
 */
export function useContinueKey(isActive: boolean, onContinue: () => void): void {
  useFlowKeys(isActive, (event) => {
    const { key, repeat, altKey, ctrlKey, metaKey, shiftKey } = event;
    if (key !== "Enter" || altKey || ctrlKey || metaKey || shiftKey) return;
    if ((event.target as Element).closest(ownersOfEnter)) return;
    // Else the key would also press the button that the next page gives the focus to.
    event.preventDefault();
    if (!repeat) onContinue();
  });
}
