/** What every screen calls the one password of an account. */
export const ENCRYPTION_PASSWORD_DISPLAY = "encryption password";

export const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Replaces every occurrence of `word`, and keeps capitals where the replaced letters had them. */
export function replaceCaseSensitiveAccordingly(text: string, word: string, replacement: string): string {
  return text.replace(new RegExp(word, "gi"), (found) =>
    [...replacement]
      .map((letter, place) => (found[place] !== found[place]?.toLowerCase() ? letter.toUpperCase() : letter))
      .join(""),
  );
}
