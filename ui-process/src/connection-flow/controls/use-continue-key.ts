import { useFlowKeys } from "./use-flow-keys.ts";

const ownersOfEnter =
  "button:not([role='radio']), a, [role='menuitem'], [role='menu'], [role='dialog'], textarea";

/**
 * Runs the page's default action on Enter. A key that is still held from the previous page is ignored, because it
 * would accept something that the user has not read.
 */
export function useContinueKey(isActive: boolean, onContinue: () => void): void {
  useFlowKeys(isActive, (event) => {
    const { key, repeat, altKey, ctrlKey, metaKey, shiftKey } = event;
    if (key !== "Enter" || altKey || ctrlKey || metaKey || shiftKey) return;
    if ((event.target as Element).closest(ownersOfEnter)) return;
    // Otherwise the key would also press the button that the next page focuses.
    event.preventDefault();
    if (!repeat) onContinue();
  });
}
