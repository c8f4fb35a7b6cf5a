/**
 * A word that bash, zsh, fish and tcsh all take literally, provided that control characters reach them as text. Their
 * quotes differ in what they leave special; a backslash before a sign means the same in all of them. Only a line break
 * needs quotes, since it would vanish behind a backslash.
 */
export const escapeWord = (word: string): string =>
  word.replace(/[^\w@+:,./\P{ASCII}-]/gu, (sign) => (sign === "\n" ? "'\n'" : `\\${sign}`));
