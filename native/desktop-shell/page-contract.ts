import type { Area, WindowState } from "./browser/browser-page.ts";
import type { FileChoice, FolderContent, FoundPath } from "./file-choice.ts";
import type { MenuChoice, MenuItem } from "./menu.ts";
import type { MessageBox } from "./message-box.ts";

/** The calls that every page of the program can make to the shell. */
export interface ShellForPages {
  /** The page is usable and accepts the calls of `PageForShell`. */
  ready(): void;
  /** The page failed before it was ready. */
  failed(reason: unknown): void;
  focusChanged(hasFocus: boolean): void;
  /** The system's light or dark setting, which only pages can ask for. */
  colorSchemeChanged(isDark: boolean): void;
  /** The browser doesn't tell us that a window has moved or changed its size, so its page does. */
  placeChanged(workArea: Area): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  toggleFullScreen(): Promise<void>;
  /** Does nothing if the user decides to keep the window after all. */
  closeWindow(): Promise<void>;
  menuChosen(choice: Omit<MenuChoice, "windowId">): void;
  /** The path of the `File` that the page has stored under this id in `askedFiles`. */
  pathOfFile(id: string): Promise<string>;
  /** Lists a folder for the file chooser; by default the user's home folder. */
  listFolder(path?: string): Promise<FolderContent>;
  findPath(folder: string, text: string): Promise<FoundPath>;
  makeFolder(path: string): Promise<void>;
}

export const SHELL_MODULE = "desktop-shell";

/** The dialogs and menus that a page draws for the shell, because the browser offers no native ones. */
export interface PageForShell {
  setMenu(items: MenuItem[]): void;
  popUpMenu(x: number, y: number): void;
  /** Resolves to the index of the pressed button. The box can be closed by its id. */
  showMessageBox(box: MessageBox, id: string): Promise<number>;
  /** Resolves to undefined when the user cancels. */
  chooseFiles(choice: FileChoice, id: string): Promise<string[] | undefined>;
  closeDialog(id: string): void;
  /** Whether closing this window would cut something off. */
  isClosingGuarded(): boolean;
  /** Asks the user then. */
  mayClose(): Promise<boolean>;
}

export const PAGE_MODULE = "page";
