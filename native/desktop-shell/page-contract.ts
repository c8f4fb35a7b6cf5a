import type { Area, WindowState } from "./browser/browser-page.ts";
import type { FileChoice, FolderContent, FoundPath } from "./file-choice.ts";
import type { MenuChoice, MenuItem } from "./menu.ts";
import type { MessageBox } from "./message-box.ts";

/** What every page of the program tells the shell about its window, and asks of it. */
export interface ShellForPages {
  /** The page shows something that can be used, and takes the calls of `PageForShell`. */
  ready(): void;
  /** The page failed before it was ready. */
  failed(reason: unknown): void;
  focusChanged(hasFocus: boolean): void;
  /** The browser doesn't tell us that a window has moved or changed its size, so its page does. */
  placeChanged(workArea: Area): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  toggleFullScreen(): Promise<void>;
  closeWindow(): Promise<void>;
  menuChosen(choice: Omit<MenuChoice, "windowId">): void;
  /** The path of the `File` that the page holds under this id in `askedFiles`. */
  pathOfFile(id: string): Promise<string>;
  /** The content of a folder, for choosing files. Without a path, the user's own folder. */
  listFolder(path?: string): Promise<FolderContent>;
  findPath(folder: string, text: string): Promise<FoundPath>;
  makeFolder(path: string): Promise<void>;
}

export const SHELL_MODULE = "desktop-shell";

/** What the shell lets a page draw, as a browser has nothing of the kind. */
export interface PageForShell {
  setMenu(items: MenuItem[]): void;
  popUpMenu(x: number, y: number): void;
  /** Gives the place of the button that was pressed. The box can be taken away by its id. */
  showMessageBox(box: MessageBox, id: string): Promise<number>;
  /** Gives nothing when the user cancels. */
  chooseFiles(choice: FileChoice, id: string): Promise<string[] | undefined>;
  closeDialog(id: string): void;
}

export const PAGE_MODULE = "page";
