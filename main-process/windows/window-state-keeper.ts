import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Bounds } from "#native/desktop-shell/browser/browser-page.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { minimumPrimarySize } from "./primary-window-options.ts";

/** A maximised window has the size to which it can go back, and the corner of its screen. */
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
      if (state !== "normal" && state !== "maximized") return;
      // A maximised window must open again on the screen that it fills. Its last position may be on another one.
      const { x, y } = window.workArea ?? bounds;
      saved = state === "normal" ? bounds : { ...saved, x, y, isMaximized: true };
      this.#save(saved);
    });
  }

  #save(bounds: SavedBounds): void {
    const unfinished = `${this.#file}.new`;
    writeFileSync(unfinished, JSON.stringify(bounds));
    renameSync(unfinished, this.#file);
  }
}
