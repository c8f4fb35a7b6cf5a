import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Area, Bounds } from "#native/desktop-shell/browser/browser-page.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { minimumPrimarySize } from "./primary-window-options.ts";

/** A maximised window's bounds are those to which it can go back. */
type SavedBounds = Bounds & { isMaximized?: boolean };

const defaultSize: Bounds = { width: 1280, height: 800 };

/** Remembers the position and size of the primary windows for the next start. */
export class WindowStateKeeper {
  readonly #file: string;

  constructor(userDataPath: string) {
    this.#file = join(userDataPath, "window-state.json");
  }

  get savedBounds(): SavedBounds {
    try {
      const { x, y, width, height, isMaximized } = JSON.parse(readFileSync(this.#file, "utf8"));
      if (![x, y, width, height].every(Number.isFinite)) return defaultSize;
      const { width: leastWidth, height: leastHeight } = minimumPrimarySize;
      const size = { width: Math.max(width, leastWidth), height: Math.max(height, leastHeight) };
      return { x, y, ...size, isMaximized };
    } catch {
      // This is the first start, or the file is not in our format.
      return defaultSize;
    }
  }

  /** `isFirst` for the window that opens with the saved bounds. */
  manage(window: ShellWindow, isFirst: boolean): void {
    let saved = this.savedBounds;
    if (isFirst && saved.isMaximized) void window.setState("maximized");
    window.on("moved", ({ bounds, state }) => {
      if (state === "normal") saved = bounds;
      else if (state === "maximized")
        saved = { ...saved, ...cornerOn(window.workArea!, saved), isMaximized: true };
      else return;
      this.#save(saved);
    });
  }

  #save(bounds: SavedBounds): void {
    const unfinished = `${this.#file}.new`;
    writeFileSync(unfinished, JSON.stringify(bounds));
    renameSync(unfinished, this.#file);
  }
}

/**
 * Where a maximised window opens, which decides on which screen that is. The browser does not report a move by itself, so
 * a window that was moved to another screen and maximised there is still saved with its position on the old one.
 */
function cornerOn(screen: Area, { x = screen.x, y = screen.y }: Bounds): Pick<Area, "x" | "y"> {
  const isOnScreen =
    x >= screen.x && x < screen.x + screen.width && y >= screen.y && y < screen.y + screen.height;
  return isOnScreen ? { x, y } : { x: screen.x, y: screen.y };
}
