/** The tabs that are not terminals. */
export const SpecialTabKind = { VAULTS: "vaults", SFTP: "sftp" } as const;
export type SpecialTabKind = (typeof SpecialTabKind)[keyof typeof SpecialTabKind];

/** What the command palette can be narrowed to. */
export const CommandPaletteFilter = {
  /** The open tabs. */
  JUMP_TO: "JUMP_TO",
} as const;
export type CommandPaletteFilter = (typeof CommandPaletteFilter)[keyof typeof CommandPaletteFilter];

/** The host fields that a text search looks at, the most relevant first. */
export const hostSearchKeys = [
  "label",
  "address",
  "description",
  "ssh_config.port",
  "telnet_config.port",
] as const;
