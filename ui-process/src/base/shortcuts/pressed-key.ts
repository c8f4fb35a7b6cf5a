/** The key's text in lower case. On a keyboard without Latin letters, a letter is known by the place of its key. */
export function getPressedKey({ key, code }: KeyboardEvent): string {
  const isForeignLetter = /^[^\p{ASCII}]$/u.test(key);
  return (isForeignLetter ? code.replace("Key", "") : key).toLowerCase();
}

/** Tells whether a letter is pressed with Ctrl or Cmd, and with nothing else. */
export function isCommandLetter(event: KeyboardEvent, letter: string): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  return (ctrlKey || metaKey) && !altKey && !shiftKey && getPressedKey(event) === letter;
}
