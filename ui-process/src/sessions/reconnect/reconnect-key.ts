import { noteLostKey } from "../../terminal/interrupted-typing.ts";

/** The keys of one line follow each other faster than anybody reacts to a new prompt. */
const LONGEST_GAP_MS = 500;

/** Whether a key press asks to reconnect: Space or Enter, including the keypad's. */
export function isReconnectKey({ type, key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  const hasModifier = altKey || ctrlKey || metaKey || shiftKey;
  return type === "keydown" && (key === " " || key === "Enter") && !hasModifier;
}

/**
 * Takes note of a key for a terminal without a session. Of a key that reconnects, only a quick next one tells that it
 * was a part of a line.
 */
export function noteKeyWithoutSession(event: KeyboardEvent): void {
  const { timeStamp } = event;
  noteLostKey(event, isReconnectKey(event) ? timeStamp - LONGEST_GAP_MS : timeStamp);
}
