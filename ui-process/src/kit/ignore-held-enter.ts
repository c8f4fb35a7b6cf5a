import type { KeyboardEvent } from "react";

/** For the capture of keys: an Enter that is still held from what was there before must not answer a question. */
export function ignoreHeldEnter(event: KeyboardEvent): void {
  // In a text of several lines it answers nothing.
  if (event.key !== "Enter" || !event.repeat || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopPropagation();
}
