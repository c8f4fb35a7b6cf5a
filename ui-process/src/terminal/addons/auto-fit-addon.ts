import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { getTerminalCellDimensions, onTerminalOptionChange } from "../emulator-internals.ts";
import { resizeTerminal } from "../resize-terminal.ts";

const FIT_DELAY_MS = 100;
const MIN_COLUMNS = 2;
/** Options that change the size of a cell. */
const geometryOptions = new Set(["fontFamily", "fontSize", "fontWeight", "letterSpacing", "lineHeight"]);

/** Gives the terminal as many rows and columns as its container holds, and follows the container's size. */
export class AutoFitAddon implements ITerminalAddon {
  isEnabled = false;
  #terminal: Terminal | undefined;
  #disposables = new DisposableStore();
  #resizeObserver = new ResizeObserver(() => this.fit());
  #delay: ReturnType<typeof setTimeout> | undefined;
  #isFitDue = false;

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
    this.#disposables
      .add(
        onTerminalOptionChange(terminal, (name) => {
          if (this.isEnabled && terminal.element?.parentElement && geometryOptions.has(name)) this.fit();
        }),
      )
      .add(() => this.#resizeObserver.disconnect())
      .add(() => clearTimeout(this.#delay));
  }

  dispose(): void {
    this.isEnabled = false;
    this.#disposables.dispose();
  }

  enable(): void {
    const container = this.#terminal?.element?.parentElement;
    if (this.isEnabled || !container) return;
    this.isEnabled = true;
    this.fit();
    this.#resizeObserver.observe(container);
  }

  disable(): void {
    if (!this.isEnabled) return;
    this.isEnabled = false;
    this.#resizeObserver.disconnect();
  }

  /** Fits at once, and once more after the calls have stopped for a moment. */
  fit(): void {
    if (this.#delay === undefined) this.fitNow();
    else this.#isFitDue = true;
    clearTimeout(this.#delay);
    this.#delay = setTimeout(() => {
      this.#delay = undefined;
      if (this.#isFitDue) this.fitNow();
      this.#isFitDue = false;
    }, FIT_DELAY_MS);
  }

  fitNow(): void {
    if (!this.isEnabled) return;
    if (!this.#terminal) throw new Error("[AutoFitAddon] The add-on has not been activated");
    const size = this.#proposeSize(this.#terminal);
    if (size) resizeTerminal(this.#terminal, size.columns, size.rows);
  }

  /** The scroll bar overlays the text, so the whole width is available. */
  #proposeSize(terminal: Terminal): { columns: number; rows: number } | undefined {
    const container = terminal.element?.parentElement;
    const cell = getTerminalCellDimensions(terminal);
    if (!container || !cell) return undefined;
    const style = getComputedStyle(container);
    const pixels = (text: string) => Number.parseFloat(text) || 0;
    const width = container.clientWidth - pixels(style.paddingLeft) - pixels(style.paddingRight);
    const height = container.clientHeight - pixels(style.paddingTop) - pixels(style.paddingBottom);
    // A hidden element has no size; the terminal keeps its current one until it is shown.
    if (width <= 0 || height <= 0) return undefined;
    return {
      columns: Math.max(MIN_COLUMNS, Math.floor(width / cell.width)),
      rows: Math.max(1, Math.floor(height / cell.height)),
    };
  }
}
