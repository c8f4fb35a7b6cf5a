const ERASE_REST = "\x7f";

/** What stands in the last line of a terminal that has got this text, without the blanks around it. */
export function lastLineOf(text: string): string {
  const plain = text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequence begins with one
    .replace(/\x1b\[0?K/g, ERASE_REST)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
    .replace(/\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|\[[0-?]*[ -/]*[@-~]|[ -/]*[0-~])/g, "");
  const line: string[] = [];
  let cursor = 0;
  for (const character of plain.split(/[\r\n]/).at(-1)!) {
    if (character === "\b") cursor = Math.max(0, cursor - 1);
    else if (character === ERASE_REST) line.length = cursor;
    else if (character >= " ") line[cursor++] = character;
  }
  return line.join("").trim();
}
