/** Texts by which hosts ask for what the program may already know. */

/** Asks for the password of the account, and for nothing else. */
export function isPasswordPrompt(prompt: string): boolean {
  return /^\s*(?:\([^)]*\)\s*)?password\s*:?\s*$/i.test(prompt);
}

/** Asks for the password with the name of the account or the host in it, such as "Password for root@server:". */
export function isNamedPasswordPrompt(prompt: string): boolean {
  return /\bpassword for \S+|\S+'s password\s*:/i.test(prompt) && !/\b(?:new|one-?time|otp)\b/i.test(prompt);
}

export function isPassphrasePrompt(prompt: string): boolean {
  return /\bpassphrase\b/i.test(prompt);
}
