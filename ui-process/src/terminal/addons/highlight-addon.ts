import type { IBufferCell, IMarker, ITerminalAddon, Terminal } from "@xterm/xterm";
import { logger } from "#shared/logger/logger.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { recolorCells } from "../emulator-internals.ts";
import { anyKeyword, rulesForScheme, type SearchRule } from "./keyword-rules.ts";

const SCAN_DELAY_MS = 100;
/** How long a scan may block the page before it yields to input and rendering. */
const SLICE_MS = 4;
/** Reading the clock for every line would cost as much as scanning the line. */
const LINES_BETWEEN_LOOKS = 20;

/** A line of a full-screen program as it was after its keywords were coloured. */
interface RememberedRow {
  row: number;
  cells: string;
}

/**
 * Colours keywords in what programs print. The colours go into the buffer itself, so that scrolling back and
 * copies of the screen have them, too.
 */
export class HighlightAddon implements ITerminalAddon {
  isEnabled = false;
  #rules: SearchRule[] = rulesForScheme();
  #terminal: Terminal | undefined;
  #disposables = new DisposableStore();
  /** A marker that moves with its line: everything above it has been scanned. */
  #scannedUpTo: IMarker | undefined;
  #rememberedRows: RememberedRow[] = [];
  #delay: ReturnType<typeof setTimeout> | undefined;
  /** The next slice of a scan is due. A render must not put a scan of fewer rows in its place. */
  #hasRest = false;
  #cell: IBufferCell | undefined;
  #isOutputWaiting: () => boolean;

  /** Most of a flood has scrolled away before anybody reads it, so lines are scanned once no more output is waiting. */
  constructor(isOutputWaiting: () => boolean) {
    this.#isOutputWaiting = isOutputWaiting;
  }

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
    this.#disposables
      .add(terminal.onRender((rows) => this.#handleRender(rows)))
      .add(() => clearTimeout(this.#delay))
      .add(() => this.#forget());
  }

  dispose(): void {
    this.#disposables.dispose();
  }

  enable(isEnabled: boolean): void {
    if (isEnabled === this.isEnabled) return;
    this.isEnabled = isEnabled;
    if (!isEnabled) this.#forget();
    else if (this.#terminal) this.#scanLater({ start: 0, end: this.#terminal.rows - 1 });
  }

  /** Applies to new output only; older text keeps its colours. */
  updateColors(schemeName: string): void {
    this.#rules = rulesForScheme(schemeName);
  }

  #forget(): void {
    this.#rememberedRows = [];
    this.#scannedUpTo?.dispose();
    this.#scannedUpTo = undefined;
  }

  #handleRender(rows: { start: number; end: number }): void {
    if (!this.isEnabled) return;
    this.#maybeMoveMarkerToTop();
    if (!this.#hasRest) this.#scanLater(rows);
  }

  #scanLater(rows: { start: number; end: number }, delayMs = SCAN_DELAY_MS): void {
    clearTimeout(this.#delay);
    this.#delay = setTimeout(() => {
      if (this.#isOutputWaiting()) return this.#scanLater(rows);
      this.#hasRest = false;
      try {
        this.#updateHighlight(rows);
      } catch (error) {
        logger.exception("Keywords could not be coloured", error);
      }
    }, delayMs);
  }

  #updateHighlight(rows: { start: number; end: number }): void {
    if (!this.isEnabled || this.#shouldSkip(rows)) return;
    this.#rememberedRows = [];
    if (this.#terminal!.buffer.active.type === "alternate") this.#scanAlternateScreen();
    else this.#scanNewLines();
  }

  /** Rescans from the top if the screen was cleared or is being rewritten. */
  #maybeMoveMarkerToTop(): void {
    const { active } = this.#terminal!.buffer;
    const marker = this.#scannedUpTo;
    if (active.type !== "normal" || !marker || marker.line <= active.baseY + active.cursorY) return;
    marker.dispose();
    this.#scannedUpTo = undefined;
  }

  /** Also true for a render that only shows the colours which were put there by the last scan. */
  #shouldSkip({ start, end }: { start: number; end: number }): boolean {
    const { active } = this.#terminal!.buffer;
    if (active.viewportY !== active.baseY) return true;
    if (active.type === "normal") return active.viewportY + end <= (this.#scannedUpTo?.line ?? -1);
    return (
      this.#rememberedRows.length > 0 &&
      this.#rememberedRows.every(
        ({ row, cells }) => row >= start && row <= end && this.#readCells(row) === cells,
      )
    );
  }

  #scanAlternateScreen(): void {
    const { active } = this.#terminal!.buffer;
    const rows: number[] = [];
    for (let line = active.viewportY; line < active.length; line++) {
      if (this.#colorLine(line)) rows.push(line - active.viewportY);
    }
    this.#rememberedRows = rows.map((row) => ({ row, cells: this.#readCells(row) }));
    this.#redraw(rows);
  }

  /** Scans in slices until it has reached the cursor. */
  #scanNewLines(): void {
    const { active } = this.#terminal!.buffer;
    const cursorLine = active.baseY + active.cursorY;
    const deadline = performance.now() + SLICE_MS;
    const rows: number[] = [];
    let line = Math.max(0, this.#scannedUpTo?.line ?? 0);
    for (; line <= cursorLine; line++) {
      if (line % LINES_BETWEEN_LOOKS === 0 && performance.now() > deadline) break;
      const row = line - active.viewportY;
      if (this.#colorLine(line) && row >= 0) rows.push(row);
    }
    this.#scannedUpTo?.dispose();
    this.#scannedUpTo = this.#terminal!.registerMarker(Math.min(line, cursorLine) - cursorLine);
    this.#redraw(rows);
    if (line > cursorLine) return;
    this.#hasRest = true;
    this.#scanLater({ start: 0, end: this.#terminal!.rows - 1 }, 0);
  }

  #redraw(rows: number[]): void {
    if (rows.length > 0) this.#terminal!.refresh(rows[0]!, rows.at(-1)!);
  }

  /** Returns whether any colour on the line has changed. */
  #colorLine(line: number): boolean {
    const { active } = this.#terminal!.buffer;
    const text = active.getLine(line)?.translateToString() ?? "";
    if (!anyKeyword.test(text)) return false;
    const columns = this.#mapToColumns(line, text);
    this.#cell ??= active.getNullCell();
    for (const { regex, color } of this.#rules) {
      for (const { index, 0: match } of text.matchAll(regex)) {
        const [from, to] = [columns(index), columns(index + match.length - 1)];
        recolorCells(this.#terminal!, line, { from, to }, color, this.#cell);
      }
    }
    return true;
  }

  /** Finds the cell of a character: a wide one takes two cells, a combined one has several in one. */
  #mapToColumns(line: number, text: string): (position: number) => number {
    // biome-ignore lint/suspicious/noControlCharactersInRegex: the range of all characters that take one cell
    if (/^[\x00-\x7f]*$/.test(text)) return (position) => position;
    const bufferLine = this.#terminal!.buffer.active.getLine(line)!;
    const columns: number[] = [];
    for (let column = 0; column < bufferLine.length; column++) {
      const cell = bufferLine.getCell(column)!;
      const characters = cell.getWidth() === 0 ? 0 : cell.getChars().length || 1;
      for (let count = 0; count < characters; count++) columns.push(column);
    }
    return (position) => columns[position] ?? bufferLine.length;
  }

  #readCells(row: number): string {
    const { active } = this.#terminal!.buffer;
    const line = active.getLine(active.viewportY + row);
    if (!line) return "";
    this.#cell ??= active.getNullCell();
    let cells = "";
    for (let column = 0; column < line.length; column++) {
      const cell = line.getCell(column, this.#cell)!;
      cells += `${cell.getChars()} ${cell.getFgColor()} ${cell.getBgColor()};`;
    }
    return cells;
  }
}
