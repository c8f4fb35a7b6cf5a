/** A longer one is a picture or the like, which a newcomer can do without. */
const MAX_LENGTH = 4096;
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences are made of them
const unfinished = /^\x1b(?:\[[0-?]*[ -/]*|[ -/]*|[\]PX^_][^\x07]*)$/;

/**
 * The escape sequence in whose middle a text ends, or nothing. A guest who joins there needs it, or would show the
 * sequence's rest as text.
 */
export function unfinishedSequenceOf(text: string): string {
  const end = text.slice(-MAX_LENGTH);
  const sequence = end.slice(Math.max(0, end.lastIndexOf("\x1b")));
  return unfinished.test(sequence) ? sequence : "";
}
