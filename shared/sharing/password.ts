const PASSWORD_LENGTH = 20;
const allowedChars = /[A-Za-z0-9@$!%*_\-+.]/;

/** Draws again instead of wrapping around, so that every allowed character is equally likely. */
function generateRandomChar(): string {
  while (true) {
    const character = String.fromCharCode(...crypto.getRandomValues(new Uint8Array(1)));
    if (allowedChars.test(character)) return character;
  }
}

/** SHA-256, in hexadecimal. */
async function hashPassword(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** The password of a new session, as its link carries it. */
export const generatePassword = (): Promise<string> =>
  hashPassword(Array.from({ length: PASSWORD_LENGTH }, generateRandomChar).join(""));

/** Takes the same time wherever the two differ. */
export function isSamePassword(given: string, expected: string): boolean {
  let difference = given.length ^ expected.length;
  for (let at = 0; at < expected.length; at++) difference |= given.charCodeAt(at) ^ expected.charCodeAt(at);
  return difference === 0;
}
