import type { Area, WindowState } from "./browser/browser.ts";

export const SHELL_MODULE = "desktop-shell";

/** What every page of the program tells the shell about its window, and asks of it. */
export interface ShellForPages {
  /** The page shows something that can be used. */
  ready(): void;
  /** The page failed before it was ready. */
  failed(reason: unknown): void;
  focusChanged(hasFocus: boolean): void;
  /** The browser doesn't tell us that a window has moved or changed its size, so its page does. */
  placeChanged(workArea: Area): Promise<WindowState>;
}
