/** Whether a key press asks for a dropped connection again: Space or Enter, that of the keypad, too. */
export function isReconnectKey({ type, key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  const hasModifier = altKey || ctrlKey || metaKey || shiftKey;
  return type === "keydown" && (key === " " || key === "Enter") && !hasModifier;
}
