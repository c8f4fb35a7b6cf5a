/** The terminal's automatic replies, such as its type or the cursor position, and focus reports. */
const terminalReplies =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
  /\x1b(?:\[[?>=]?[\d;]*[cnRtyIO]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g;
/** Enter, or another key that leaves an empty line: Ctrl+C, Ctrl+D and Ctrl+U. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are control characters
const endOfLine = /[\r\n\x03\x04\x15]$/;

/**
 * Tracks what is typed into a shell, so that a script never completes and runs a line that the user has only begun.
 */
export class TypedInput {
  /** The line may hold something that was not entered yet. */
  isLineOpen = false;
  /** When the last key was pressed, on the clock of `performance`; 0 before the first one. */
  lastAt = 0;

  get hasBegun(): boolean {
    return this.lastAt > 0;
  }

  add(text: string): void {
    const typed = text.replace(terminalReplies, "");
    if (!typed) return;
    this.isLineOpen = !endOfLine.test(typed);
    this.lastAt = performance.now();
  }
}
