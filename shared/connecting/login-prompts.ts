/** Recognises the prompts with which hosts ask for something that the program may already know. */

/** Whether the prompt asks for the account's password and nothing else. */
export function isPasswordPrompt(prompt: string): boolean {
  return /^\s*(?:\([^)]*\)\s*)?password\s*:?\s*$/i.test(prompt);
}

/** Whether it is a password prompt that names the account or the host, such as "Password for root@server:". */
export function isNamedPasswordPrompt(prompt: string): boolean {
  return /\bpassword for \S+|\S+'s password\s*:/i.test(prompt) && !/\b(?:new|one-?time|otp)\b/i.test(prompt);
}

export function isPassphrasePrompt(prompt: string): boolean {
  return /\bpassphrase\b/i.test(prompt);
}
