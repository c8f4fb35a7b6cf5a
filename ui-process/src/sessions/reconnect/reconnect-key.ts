/** Whether a key press asks to reconnect: Space or Enter, including the keypad's. */
export function isReconnectKey({ type, key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  const hasModifier = altKey || ctrlKey || metaKey || shiftKey;
  return type === "keydown" && (key === " " || key === "Enter") && !hasModifier;
}
