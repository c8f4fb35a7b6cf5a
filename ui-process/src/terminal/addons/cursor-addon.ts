import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import type { Dispose } from "#shared/dispose.ts";
import { StateSubject, type Stream, Subject } from "#shared/event-stream.ts";
import { debounceUntilIdle } from "../../base/events/debounce-until-idle.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { getTerminalCellDimensions } from "../emulator-internals.ts";

type CursorPlacement = "onscreen" | "offscreen";

/** Reports the cursor's position in the window, for popups next to it. */
export class CursorAddon implements ITerminalAddon {
  /** "offscreen" while the user looks at older output. */
  readonly cursorPlacement = new StateSubject<CursorPlacement>();
  /** The cell after the cursor, where the next character appears; undefined while nothing can be measured. */
  readonly cursorRect: Stream<DOMRect | undefined>;
  #rects = new Subject<DOMRect | undefined>();
  #hasMoved = false;
  #disposables = new DisposableStore();
  #terminal: Terminal | undefined;

  constructor() {
    this.cursorRect = { subscribe: (listener) => this.#subscribeToRect(listener) };
  }

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
    // What follows the cursor must not delay the echo of a key, so it moves once that has been drawn.
    const tellRectSoon = debounceUntilIdle(this.tellRect);
    let isMoveUntold = false;
    const takeMove = () => {
      this.#hasMoved = true;
      isMoveUntold = this.#rects.isObserved;
    };
    const takeRender = () => {
      this.cursorPlacement.emit(this.#place());
      if (isMoveUntold) tellRectSoon();
      isMoveUntold = false;
    };
    // A terminal that keeps a size of its own moves when its container is scrolled.
    const takeScroll = ({ target }: Event) => target === terminal.element?.parentElement && this.tellRect();
    document.addEventListener("scroll", takeScroll, true);
    this.#disposables
      .add(() => document.removeEventListener("scroll", takeScroll, true))
      .add(terminal.onRender(takeRender))
      .add(terminal.onCursorMove(takeMove))
      .add(tellRectSoon.cancel)
      .add(terminal.onResize(this.tellRect));
  }

  dispose(): void {
    this.#disposables.dispose();
  }

  /** Call this when the terminal may have moved in the window, which it does not notice itself. */
  readonly tellRect = (): void => {
    this.#hasMoved = true;
    // Measuring forces a layout of the page.
    if (this.#rects.isObserved) this.#rects.emit(this.#measure());
  };

  #subscribeToRect(listener: (rect: DOMRect | undefined) => void): Dispose {
    if (this.#hasMoved) listener(this.#measure());
    return this.#rects.subscribe(listener);
  }

  #place(): CursorPlacement {
    const { viewportY, baseY } = this.#terminal!.buffer.active;
    return viewportY === baseY ? "onscreen" : "offscreen";
  }

  #measure(): DOMRect | undefined {
    const { element, textarea, buffer } = this.#terminal!;
    const cell = getTerminalCellDimensions(this.#terminal!);
    if (!element || !textarea || !cell) return undefined;
    const { left, top } = element.getBoundingClientRect();
    const { cursorX, cursorY } = buffer.active;
    return new DOMRect(
      left + (cursorX + 1) * cell.width,
      top + cursorY * cell.height,
      cell.width,
      cell.height,
    );
  }
}
