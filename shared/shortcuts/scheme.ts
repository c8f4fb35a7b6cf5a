/** What a key combination does in a scheme. */
export interface ShortcutEntry {
  /** The combination as text, such as "Ctrl+Shift+F"; null leaves the action without one. */
  shortcut: string | null;
  callbackName: string;
  actionName: string;
  /** The action's identity, unique within a scheme. */
  type: string;
}

/** A named set of shortcuts for everything that a window can do. */
export interface ShortcutScheme {
  shortcuts: ShortcutEntry[];
  /** Modifiers of the nine shortcuts that switch tabs. */
  mod: string;
  /** Modifiers of the four shortcuts that move between panes. */
  paneMod: string;
  platforms: ("mac" | "linux" | "win")[];
  editable: boolean;
  parentScheme?: string;
}
