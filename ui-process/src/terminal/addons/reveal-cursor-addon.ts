import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import { DisposableStore } from "../../base/events/disposable-store.ts";

/**
 * Scrolls the container of a terminal that is taller than it, so that the cursor's row shows. It acts only when that
 * row or the container changes, which leaves the user free to look at the other rows meanwhile.
 */
export class RevealCursorAddon implements ITerminalAddon {
  #terminal: Terminal | undefined;
  #revealedRow: number | undefined;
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
}
