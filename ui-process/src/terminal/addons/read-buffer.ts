import type { IBuffer, Terminal } from "@xterm/xterm";

/** A column, and a line counted from the top of the scrollback. */
export interface BufferPosition {
  x: number;
  y: number;
}

export interface BufferRange {
  start: BufferPosition;
  end: BufferPosition;
}

/** The lines of a range, without trailing blanks. */
export function getContent(buffer: IBuffer, { start, end }: BufferRange): string[] {
  if (start.y === end.y) {
    return [(buffer.getLine(start.y)?.translateToString(false, start.x, end.x) ?? "").trimEnd()];
  }
  const lines: string[] = [];
  for (let y = start.y; y <= end.y; y++) {
    const from = y === start.y ? start.x : 0;
    const to = y === end.y ? end.x : undefined;
    const text = buffer.getLine(y)?.translateToString(false, from, to);
    if (text !== undefined) lines.push(text.trimEnd());
  }
  return lines;
}

/** The last of these rows in which the text begins; it may go on in the next one. */
export function findRowOf(
  buffer: IBuffer,
  text: string,
  { from, to }: { from: number; to: number },
): number | undefined {
  const starts: number[] = [];
  let all = "";
  for (let row = from; row < to; row++) {
    starts.push(all.length);
    all += buffer.getLine(row)?.translateToString() ?? "";
  }
  const at = all.lastIndexOf(text);
  return at === -1 ? undefined : from + starts.findLastIndex((start) => start <= at);
}

/** What stands further to the right of the cursor than this is a prompt of the shell. */
const GAP_BEFORE_RIGHT_PROMPT = 3;

/** Whether the line that is being typed ends at the cursor. */
export function isCursorAtLineEnd({ buffer }: Pick<Terminal, "buffer">): boolean {
  const { active } = buffer;
  const row = active.baseY + active.cursorY;
  const after = active
    .getLine(row)
    ?.translateToString(true, active.cursorX, active.cursorX + GAP_BEFORE_RIGHT_PROMPT);
  if (after?.trim()) return false;
  const next = active.getLine(row + 1);
  return !next?.isWrapped || next.translateToString(true).trim() === "";
}

/** How many lines with text stand below the cursor, as in an editor. Below a prompt, only a multiplexer has one of its own. */
export function countLinesBelowCursor({ buffer, rows }: Pick<Terminal, "buffer" | "rows">): number {
  const { baseY, cursorY } = buffer.active;
  let count = 0;
  for (let row = baseY + cursorY + 1; row < baseY + rows; row++) {
    if (buffer.active.getLine(row)?.translateToString(true).trim()) count++;
  }
  return count;
}

/** What the user has typed after a prompt that ends here, up to the cursor and including wrapped lines. */
export function getUserInput({ buffer }: Pick<Terminal, "buffer">, promptEnd: BufferPosition): string {
  const { active } = buffer;
  const cursorLine = active.baseY + active.cursorY;
  let text = "";
  for (let y = cursorLine; y >= promptEnd.y; y--) {
    const line = active.getLine(y);
    if (!line) return "";
    const isCursorLine = y === cursorLine;
    // Cut by cells, not by characters: a prompt may hold wide ones.
    const from = y === promptEnd.y ? promptEnd.x : 0;
    text = line.translateToString(!isCursorLine, from, isCursorLine ? active.cursorX : undefined) + text;
    if (y === promptEnd.y) return text;
    if (!line.isWrapped) return "";
  }
  return "";
}
