/**
 * The parts of the state that are stored between runs, each with the fields to leave out: secrets, and values that
 * only hold while the program runs.
 */
export const persistedKeys = {
  globalTerminalSettings: [],
  localTerminalPath: [],
  sidepanel: [],
  sorting: [],
  sftp: [],
  experiments: [],
  ui: ["isSettingsOpened"],
  layout: [],
  history: [],
  controlCenter: [],
  user: [],
  quickConnectSettings: [],
  connectionFlow: [],
  stats: [],
  customerExperience: [],
  onboardings: [],
  terminalTheme: [],
  runSnippet: [],
  vault: [],
  appUpdate: ["phase", "downloadProgress"],
  enterprisePlan: [],
} as const satisfies Record<string, readonly string[]>;

export type PersistedKey = keyof typeof persistedKeys;
export type PersistedState = { [Key in PersistedKey]?: unknown };
