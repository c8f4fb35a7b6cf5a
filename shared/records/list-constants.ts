/** What the command palette can be narrowed to. */
export const CommandPaletteFilter = {
  /** The open tabs. */
  JUMP_TO: "JUMP_TO",
} as const;
export type CommandPaletteFilter = (typeof CommandPaletteFilter)[keyof typeof CommandPaletteFilter];
