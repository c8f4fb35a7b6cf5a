export const M_NONE = 1;
export const M_SHIFT = 2;
export const M_CMD = 3;
export const M_SHIFT_CMD = 4;
export const M_OPT = 5;
export const M_SHIFT_OPT = 6;

export type Modifiers = Pick<MouseEvent, "shiftKey" | "altKey" | "metaKey" | "ctrlKey">;

/** Classifies the keys held during a click or a key press. Meta and Control count alike on every platform. */
export function modifierKeys({ shiftKey, altKey, metaKey, ctrlKey }: Modifiers) {
  if (metaKey || ctrlKey) return shiftKey ? M_SHIFT_CMD : M_CMD;
  if (altKey) return shiftKey ? M_SHIFT_OPT : M_OPT;
  return shiftKey ? M_SHIFT : M_NONE;
}
