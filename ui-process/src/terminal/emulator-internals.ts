import type { SearchAddon } from "@xterm/addon-search";
import type { IBufferCell, IDisposable, Terminal } from "@xterm/xterm";
import type { Dispose } from "#shared/dispose.ts";
import { logger } from "#shared/logger/logger.ts";

/*
 * The emulator's public API exposes neither the cell size nor option changes, and can neither recolour text nor free
 * cleared lines. All access to its internals is in this file; check it whenever the emulator's version changes.
 */

/** A cell as the emulator stores it: colours and attributes are packed into two numbers. */
interface StoredCell {
  fg: number;
  bg: number;
}

interface StoredLine {
  isWrapped: boolean;
  length: number;
  getString(column: number): string;
  addCodepointToCell(column: number, codePoint: number, width: number): void;
  loadCell(column: number, cell: StoredCell): StoredCell;
  setCell(column: number, cell: StoredCell): void;
}

interface EmulatorCore {
  browser: { isMac: boolean };
  buffer: {
    lines: { maxLength: number; get(line: number): StoredLine | undefined };
    scrollTop: number;
    scrollBottom: number;
  };
  buffers: { alt: { lines: { maxLength: number; readonly length: number } } };
  coreMouseService: { activeEncoding: string };
  coreService: { isCursorHidden: boolean; onUserInput(listener: () => void): IDisposable };
  optionsService: { onOptionChange(listener: (name: string) => void): IDisposable };
  _compositionHelper: {
    _compositionPosition: { end: number };
    compositionend(): void;
    _finalizeComposition(isToWait: boolean): void;
    _handleAnyTextareaChanges(): void;
  };
  _inputHandler: OutputParser &
    Record<"cursorUp" | "cursorCharAbsolute" | "deleteLines", (sequence: { params: number[] }) => void>;
  _keyDownSeen: boolean;
  _keyPressHandled: boolean;
  _oscLinkService: LinkService;
  _renderService?: RenderService;
  _themeService: { _onChangeColors: { fire(colors: unknown): void } };
  _selectionService: { readonly selectionStart: unknown; refresh(isMadeByMouse?: boolean): void };
  /** Unlike the public one, it hands out the numbers that the emulator itself will read. */
  registerCsiHandler(id: { final: string }, handler: (sequence: Sequence) => boolean): IDisposable;
  _syncTextArea(): void;
  _unprocessedDeadKey: boolean;
}

interface OutputParser {
  parse(...piece: unknown[]): unknown;
  _parser: { reset(): void };
}

interface Sequence {
  /** An array of fixed length, so a sequence without numbers has one, too. */
  params: Int32Array;
}

/** Knows where the links lead that programs print. A cell holds its link's number. */
interface LinkService {
  registerLink(link: { uri: string }): number;
  addLineToLink(): void;
  getLinkData(id: number): { uri: string } | undefined;
}

/** Decides when an emulator draws, in place of the page's functions of these names. */
export interface FrameSource {
  requestAnimationFrame(draw: () => void): number;
  cancelAnimationFrame(): void;
}

interface RenderService {
  dimensions: { css: { cell: { width: number; height: number } } };
  handleSelectionChanged(start: unknown, end: unknown, isColumn: boolean): void;
  /** Only the emulator's own renderer keeps the selection under this name. */
  _renderer: { value?: { _selectionRenderModel?: { clear(): void } } };
  _selectionState: { start: unknown };
  _pausedResizeTask: { set(resize: () => void): void; flush(): void };
  _renderDebouncer: { _coreBrowserService: { window: FrameSource } };
  /** The callback runs right after the next drawing. */
  addRefreshCallback(callback: () => void): void;
}

export interface CellSize {
  width: number;
  height: number;
}

const coreOf = (terminal: Terminal) => (terminal as unknown as { _core: EmulatorCore })._core;

/** In CSS pixels, as the renderer draws cells; undefined before it has measured them. */
export function getTerminalCellDimensions(terminal: Terminal): CellSize | undefined {
  const cell = coreOf(terminal)._renderService?.dimensions.css.cell;
  return cell?.width && cell.height ? { width: cell.width, height: cell.height } : undefined;
}

export const onTerminalOptionChange = (terminal: Terminal, listener: (name: string) => void): IDisposable =>
  coreOf(terminal).optionsService.onOptionChange(listener);

/** Reports what a terminal sends, distinguishing what the user types or pastes from the emulator's own replies. */
export function onOutgoingData(
  terminal: Terminal,
  listener: (text: string, isTyped: boolean) => void,
): Dispose {
  // The emulator announces user input just before it emits it.
  let isTyped = false;
  const announced = coreOf(terminal).coreService.onUserInput(() => {
    isTyped = true;
  });
  const given = terminal.onData((text) => {
    const wasTyped = isTyped;
    isTyped = false;
    listener(text, wasTyped);
  });
  return () => {
    announced.dispose();
    given.dispose();
  };
}

/** The emulator guesses the platform from the browser, which may run on a different one than the program. */
export function setTerminalIsMac(terminal: Terminal, isMac: boolean): void {
  const core = coreOf(terminal);
  core.browser = { ...core.browser, isMac };
}

/** The emulator waits for the sign that AltGr types, and would swallow the next key instead. */
export function forgetAltGr(terminal: Terminal): void {
  coreOf(terminal)._unprocessedDeadKey = false;
}

/**
 * Sends each letter that is made with dead keys or an input method when the browser reports it. The emulator reads it a
 * moment later, and in a busy window loses, doubles or swaps letters, because further keys can come first.
 */
export function sendComposedTextAtOnce(terminal: Terminal): void {
  const core = coreOf(terminal);
  const helper = core._compositionHelper;
  const takeNextInput = () => {
    core._keyDownSeen = false;
    core._keyPressHandled = false;
  };
  helper._handleAnyTextareaChanges = takeNextInput;
  helper.compositionend = () => {
    helper._compositionPosition.end = terminal.textarea!.value.length;
    helper._finalizeComposition(false);
    takeNextInput();
  };
}

/** Deletes the rows right above the cursor, at once: a written sequence would wait behind the queued output. */
export function deleteRowsAbove(terminal: Terminal, count: number): void {
  const { _inputHandler: handler } = coreOf(terminal);
  const { cursorX } = terminal.buffer.active;
  handler.cursorUp({ params: [count] });
  handler.deleteLines({ params: [count] });
  handler.cursorCharAbsolute({ params: [cursorX + 1] });
}

/** Frees the lines that were cleared. The emulator would keep each of them until a new line takes its place. */
export function freeClearedLines(terminal: Terminal): void {
  const { lines } = coreOf(terminal).buffer;
  // A list whose capacity changes is copied, and the copy holds only the lines that count.
  lines.maxLength++;
  lines.maxLength--;
}

/** More than any script, or a flag that is written in tags, needs for one character. */
const LONGEST_CELL = 32;
const PALETTE_SIZE = 256;
/** All terminals of an emulator share one class of lines. */
const linesWithLimit = new WeakSet<StoredLine>();

/**
 * Keeps a printed text from occupying the window: the emulator repeats a step as often as a sequence says, and gives a
 * letter as many accents as follow it. More steps than the screen has rows, columns or cells change nothing on it.
 */
export function limitRepetition(terminal: Terminal): void {
  const core = coreOf(terminal);
  const limits: Record<string, () => number> = {
    // Scroll up and down, insert and delete lines.
    S: () => terminal.rows,
    T: () => terminal.rows,
    L: () => terminal.rows,
    M: () => terminal.rows,
    // Go to later and earlier tab stops.
    I: () => terminal.cols,
    Z: () => terminal.cols,
    // Repeat the last character.
    b: () => terminal.cols * terminal.rows,
  };
  for (const [final, limit] of Object.entries(limits)) {
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, limit());
      return false;
    });
  }

  // Set or ask for colours of the palette, and restore them. The emulator draws everything anew for each.
  for (const id of [4, 104]) {
    terminal.parser.registerOscHandler(id, (list) => list.split(";").length > 2 * PALETTE_SIZE);
  }

  const lineClass: StoredLine = Object.getPrototypeOf(core.buffer.lines.get(0));
  if (linesWithLimit.has(lineClass)) return;
  linesWithLimit.add(lineClass);
  const { addCodepointToCell } = lineClass;
  lineClass.addCodepointToCell = function (column, codePoint, width) {
    if (this.getString(column).length < LONGEST_CELL) addCodepointToCell.call(this, column, codePoint, width);
  };
}

/** Drops the rest of a piece of output over which the emulator fails. It would never show anything again. */
export function surviveFailures(terminal: Terminal): void {
  const { _inputHandler: handler } = coreOf(terminal);
  const parse = handler.parse.bind(handler);
  handler.parse = (...piece) => {
    try {
      return parse(...piece);
    } catch (error) {
      logger.exception("A terminal could not show a piece of its output", error);
      handler._parser.reset();
      terminal.refresh(0, terminal.rows - 1);
      return undefined;
    }
  };
}

/**
 * Keeps the alternate screen without a scrollback. The emulator would leave it the rows by which the terminal has become
 * lower since, and the wheel would scroll to them instead of in the pager or editor.
 */
export function fitAlternateScreen(terminal: Terminal): void {
  terminal.onResize(({ rows }) => {
    const { lines } = coreOf(terminal).buffers.alt;
    if (lines.length === 0) lines.maxLength = rows;
  });
}

interface SearchEngine {
  /** Each search has a position of its own, which it moves from row to row. */
  _findInLine(term: string, position: SearchPosition, options?: object, isReverse?: boolean): unknown;
}

interface SearchPosition {
  startRow: number;
  startCol: number;
}

/**
 * Searches each line once, however many rows it fills. The emulator would search it again for each of them, and a long
 * one, as of a file without line breaks, occupied the window for minutes.
 */
export function searchLinesOnce(terminal: Terminal, addon: SearchAddon): void {
  const { _engine: engine } = addon as unknown as { _engine: SearchEngine };
  const findInLine = engine._findInLine.bind(engine);
  let latest: SearchPosition | undefined;
  engine._findInLine = (term, position, options, isReverse) => {
    const { lines } = coreOf(terminal).buffer;
    // What is left of a line whose beginning has been dropped counts as a whole one.
    lines.get(0)!.isWrapped = false;
    const isFirstRow = position !== latest;
    latest = position;
    if (!isReverse && lines.get(position.startRow)?.isWrapped) {
      if (!isFirstRow) return undefined;
      while (lines.get(position.startRow)!.isWrapped) {
        position.startRow -= 1;
        position.startCol += terminal.cols;
      }
    }
    return findInLine(term, position, options, isReverse);
  };
}

/** More than a user can scroll back to, unless each line has several. */
const MOST_LINKS = 100_000;

/**
 * Remembers the addresses of printed links to websites, up to a number. The emulator would have each link follow its
 * lines, and so take longer for every further line: a long listing with links occupied the window.
 */
export function rememberLinks(terminal: Terminal): void {
  const numbers = new Map<string, number>();
  const addresses = new Map<number, string>();
  let last = 0;
  const service: LinkService = {
    registerLink({ uri }) {
      // No other link can be followed, so its text is not underlined as one.
      if (!/^https?:/i.test(uri)) return 0;
      const number = numbers.get(uri) ?? ++last;
      // The one that was printed longest ago is the first to be forgotten.
      numbers.delete(uri);
      numbers.set(uri, number);
      addresses.set(number, uri);
      if (numbers.size > MOST_LINKS) {
        const [oldest] = numbers;
        numbers.delete(oldest![0]);
        addresses.delete(oldest![1]);
      }
      return number;
    },
    addLineToLink() {},
    getLinkData(number) {
      const uri = addresses.get(number);
      return uri === undefined ? undefined : { uri };
    },
  };
  Object.assign(coreOf(terminal)._oscLinkService, service);
}

const mouseEncodings: Record<string, string> = { SGR: "\x1b[?1006h", SGR_PIXELS: "\x1b[?1016h" };

/** The escape sequences for what full-screen programs rely on, and a serialized screen leaves out. */
export function serializeHiddenModes(terminal: Terminal): string {
  const { buffer, coreService, coreMouseService } = coreOf(terminal);
  const { scrollTop, scrollBottom } = buffer;
  const { cursorX, cursorY } = terminal.buffer.active;
  const hasRegion = scrollTop > 0 || scrollBottom < terminal.rows - 1;
  const row = cursorY - (terminal.modes.originMode ? scrollTop : 0);
  // Setting a scroll region moves the cursor, and behind a full last row, as in `tmux`, it is serialized one column off.
  // Only without such a move does it stay behind the last column, where the next character begins a row.
  const isMoved = hasRegion || cursorX < terminal.cols;
  return (
    (hasRegion ? `\x1b[${scrollTop + 1};${scrollBottom + 1}r` : "") +
    (isMoved ? `\x1b[${row + 1};${cursorX + 1}H` : "") +
    (coreService.isCursorHidden ? "\x1b[?25l" : "\x1b[?25h") +
    (mouseEncodings[coreMouseService.activeEncoding] ?? "")
  );
}

const COLOR_BITS = 0xff_ff_ff;
const COLOR_MODE_RGB = 0x3_00_00_00;

/** The packed form of a text colour such as "#ff8800". */
export const packColor = (color: string): number => COLOR_MODE_RGB | Number.parseInt(color.slice(1), 16);

/**
 * Gives cells another text colour, in the buffer itself. Cells with a background of their own, or in reverse, keep
 * theirs: the new colour could be that of the background. `cell` is only room to work in.
 */
export function recolorCells(
  terminal: Terminal,
  line: number,
  { from, to }: { from: number; to: number },
  packedColor: number,
  cell: IBufferCell,
): void {
  const stored = coreOf(terminal).buffer.lines.get(line);
  if (!stored) return;
  const work = cell as unknown as StoredCell;
  for (let column = from; column <= to && column < stored.length; column++) {
    stored.loadCell(column, work);
    if (!cell.isBgDefault() || cell.isInverse()) continue;
    work.fg = (work.fg & ~COLOR_BITS) | packedColor;
    stored.setCell(column, work);
  }
}

/**
 * Draws an opened terminal with the frames that `source` gives, and without the work that the emulator would do for
 * each scrolled line although it changes nothing between two drawings.
 */
export function drawFrugally(terminal: Terminal, source: FrameSource): void {
  const core = coreOf(terminal);
  const { _selectionService: selection } = core;
  const renderService = core._renderService!;
  renderService._renderDebouncer._coreBrowserService = { window: source };

  // A program can set many colours at once, and each of them would have everything drawn anew.
  const { _onChangeColors: colorChange } = core._themeService;
  const tellOfColors = colorChange.fire.bind(colorChange);
  let isTellingDue = false;
  colorChange.fire = (colors) => {
    if (isTellingDue) return;
    isTellingDue = true;
    requestAnimationFrame(() => {
      isTellingDue = false;
      tellOfColors(colors);
    });
  };

  // This draws all rows a second time, even if none is selected, nor has been.
  const refreshSelection = selection.refresh.bind(selection);
  selection.refresh = (isMadeByMouse) => {
    if (selection.selectionStart || renderService._selectionState.start) refreshSelection(isMadeByMouse);
  };

  // The hidden text field follows the cursor, for input methods.
  const syncTextArea = core._syncTextArea.bind(core);
  let isSyncDue = false;
  core._syncTextArea = () => {
    if (isSyncDue) return;
    isSyncDue = true;
    renderService.addRefreshCallback(() => {
      isSyncDue = false;
      syncTextArea();
    });
  };
}

/** The emulator's own renderer would draw a selection that has been cleared once more when its size changes. */
export function forgetClearedSelections(terminal: Terminal): void {
  const renderService = coreOf(terminal)._renderService!;
  const showSelection = renderService.handleSelectionChanged.bind(renderService);
  renderService.handleSelectionChanged = (start, ...rest) => {
    showSelection(start, ...rest);
    if (!start) renderService._renderer.value?._selectionRenderModel?.clear();
  };
}

/**
 * An emulator that was hidden until now would learn its new height only when the page has nothing else to do. Until
 * then it takes the newest lines for the end of a longer page, counts as scrolled up and stops following its output.
 */
export function takeHeightAtOnce(terminal: Terminal): void {
  coreOf(terminal)._renderService!._pausedResizeTask = { set: (resize) => resize(), flush() {} };
}
