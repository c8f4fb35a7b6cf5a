/** Standard commands: the page performs them on the focused field, the shell on the window. */
export type MenuRole =
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "delete"
  | "selectAll"
  | "togglefullscreen"
  | "minimize"
  | "zoom"
  | "front"
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "window"
  | "help";

/** An entry of a menu as plain data, so that a page can draw it. */
export interface MenuItem {
  /** Reported when the entry is chosen; entries that only have a role need none. */
  id?: string;
  label?: string;
  role?: MenuRole;
  type?: "separator" | "checkbox";
  /** Modifiers and a key, such as "CmdOrCtrl+Plus" or "Ctrl+Shift+F". */
  accelerator?: string;
  checked?: boolean;
  enabled?: boolean;
  visible?: boolean;
  submenu?: MenuItem[];
}

export interface MenuChoice {
  itemId: string;
  /** The window in which it was chosen. */
  windowId: number;
  byAccelerator: boolean;
  /** Whether these keys were held. */
  ctrl: boolean;
  shift: boolean;
}
