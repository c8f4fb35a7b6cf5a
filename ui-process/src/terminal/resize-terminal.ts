import type { Terminal } from "@xterm/xterm";

/** Lines that are wrapped anew move what is below them, and a selection would come to lie on another text. */
export function resizeTerminal(terminal: Terminal, columns: number, rows: number): void {
  const selected = terminal.getSelection();
  terminal.resize(columns, rows);
  if (terminal.getSelection() !== selected) terminal.clearSelection();
}
