/** Typed into a shell, a control character acts as a key, even between quotes: it can clear the line or run it. */
export const hasControlCharacter = (text: string) => /\p{Cc}/u.test(text);

/** A command may have several lines and tabs, but no other control character. */
export const isTypeableCommand = (command: string) => !hasControlCharacter(command.replace(/[\n\t]/g, ""));
