import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Area, Bounds } from "#native/desktop-shell/browser/browser-page.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { minimumPrimarySize } from "./primary-window-options.ts";

const defaultSize: Bounds = { width: 1280, height: 800 };

/** Remembers the position and size of the primary windows for the next start. */
export class WindowStateKeeper {
  readonly #file: string;

  constructor(userDataPath: string) {
    this.#file = join(userDataPath, "window-state.json");
  }

  get savedBounds(): Bounds {
    try {
      const { x, y, width, height } = JSON.parse(readFileSync(this.#file, "utf8"));
      if (![x, y, width, height].every(Number.isFinite)) return defaultSize;
      const { width: leastWidth, height: leastHeight } = minimumPrimarySize;
      return { x, y, width: Math.max(width, leastWidth), height: Math.max(height, leastHeight) };
    } catch {
      // This is the first start, or the file is not in our format.
      return defaultSize;
    }
  }

  manage(window: ShellWindow): void {
    window.on("moved", ({ bounds, state }) => {
      if (state === "normal") this.#save(bounds);
    });
  }

  #save(bounds: Area): void {
    const unfinished = `${this.#file}.new`;
    writeFileSync(unfinished, JSON.stringify(bounds));
    renameSync(unfinished, this.#file);
  }
}
