import { createAction, createLocalAction } from "#shared/actions/create-action.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";

// Connections are live objects of this window, so all of these actions are local.

export interface HostEntry {
  connection: Connection;
  connectionOrigin: string;
}

export interface EnterHostsOptions {
  newWindow?: boolean;
  /** The connections become panes of the workspace in this tab. */
  workspaceTabId?: string;
  /** The position of the new-tab screen whose place the connections take. */
  targetTabPosition?: number;
}

/** Opens connections in the given order: in tabs of this window, unless the options name another place. */
export const enterHosts = createAction(
  "ENTER_HOSTS",
  (entries: readonly HostEntry[], options: EnterHostsOptions = {}) => ({
    payload: { entries, ...options },
    meta: { scope: "local" as const },
  }),
);

/** Opens a connection in a tab of its own. */
export const openTerminalConnection = createLocalAction<{
  connection: Connection;
  title?: string;
  isExpected?: boolean;
  /** The position of the new-tab screen from which it is opened. */
  targetTabPosition?: number;
}>("OPEN_TERMINAL_CONNECTION");

/** Makes the connection of the terminal with this id. */
export const addConnectionController = createLocalAction<{
  id: string;
  connection: Connection;
  connectionOrigin?: string;
  /** Whether the user has just asked for it in this window; by default they have. */
  isExpected?: boolean;
}>("ADD_CONNECTION_CONTROLLER");

/** Releases what the window holds for terminals that have left the state. */
export const disposeTerminalsInSingletons = createLocalAction<TerminalRecord[]>(
  "DISPOSE_TERMINALS_IN_SINGLETONS",
);

/** A connection has succeeded, or failed with a message, and may now get its history entry. */
export const preCreateHistory = createLocalAction<{
  terminalId: string;
  connection: Connection;
  errorMessage?: string;
}>("PRE_CREATE_HISTORY");

/** The recording of a terminal's session is complete, or had to end early for this reason. */
export const finishSessionLogWriting = createLocalAction<{ terminalId: string; failure?: string }>(
  "FINISH_SESSION_LOG_WRITING",
);
