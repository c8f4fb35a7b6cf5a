import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import { DisposableStore } from "../../base/events/disposable-store.ts";

/** So long after a key, the cursor is taken to move because of it. */
const ECHO_MS = 1000;

/**
 * Scrolls the container of a terminal that is larger than it, so that the cursor's row shows. It acts only when that
 * row or the container changes, which leaves the user free to look at the other rows meanwhile. The cursor's column is
 * followed only while the user types: output would have the text jump from side to side.
 */
export class RevealCursorAddon implements ITerminalAddon {
  #terminal: Terminal | undefined;
  #revealedRow: number | undefined;
  #typedAt = -ECHO_MS;
  readonly #disposables = new DisposableStore();
  readonly #resizeObserver: ResizeObserver;

  /** `onRevealed` is called whenever the container has changed its size. */
  constructor(onRevealed: () => void) {
    this.#resizeObserver = new ResizeObserver(() => {
      this.#reveal();
      onRevealed();
    });
  }

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
    this.#disposables.add(() => this.#resizeObserver.disconnect());
    this.#disposables.add(
      terminal.onRender(() => {
        const hasMoved = terminal.buffer.active.cursorY !== this.#revealedRow;
        if (this.#revealedRow !== undefined && hasMoved) this.#reveal();
        if (performance.now() - this.#typedAt < ECHO_MS) this.#revealColumn();
      }),
    );
  }

  dispose(): void {
    this.#disposables.dispose();
  }

  /** Follows the cursor in the container that the terminal stands in now. */
  enable(): void {
    const container = this.#terminal?.element?.parentElement;
    this.#resizeObserver.disconnect();
    if (container) this.#resizeObserver.observe(container);
  }

  /** Call this for every key that the user types. */
  noteTyping(): void {
    if (this.#revealedRow !== undefined) this.#typedAt = performance.now();
  }

  #reveal(): void {
    const { element, buffer, rows } = this.#terminal!;
    const container = element?.parentElement;
    const screen = element?.querySelector(".xterm-screen")?.getBoundingClientRect();
    if (!container || !screen) return;
    const row = buffer.active.cursorY;
    this.#revealedRow = row;
    const rowHeight = screen.height / rows;
    const top = screen.top + row * rowHeight - container.getBoundingClientRect().top;
    const hiddenBelow = Math.max(0, top + rowHeight - container.clientHeight);
    container.scrollTop += top < 0 ? Math.floor(top) : Math.ceil(hiddenBelow);
  }

  #revealColumn(): void {
    const { element, buffer, cols } = this.#terminal!;
    const container = element?.parentElement;
    const screen = element?.querySelector(".xterm-screen")?.getBoundingClientRect();
    if (!container || !screen) return;
    const width = screen.width / cols;
    const { scrollLeft, clientWidth } = container;
    const left = screen.left - container.getBoundingClientRect().left + buffer.active.cursorX * width;
    if (left >= 0 && left + width <= clientWidth) return;
    // Not to the very edge, so that it does not scroll at every key.
    const end = scrollLeft + left + width;
    container.scrollLeft = end <= clientWidth ? 0 : end - clientWidth * 0.75;
  }
}
