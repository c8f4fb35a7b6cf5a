/** Whether the last line on a screen asks for a password. */
export const isPasswordPrompt = (line: string): boolean =>
  /pass(?:word|phrase)/i.test(line) && line.trimEnd().endsWith(":");
