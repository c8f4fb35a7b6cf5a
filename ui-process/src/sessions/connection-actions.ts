import { createLocalAction } from "#shared/actions/create-action.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";

// Connections are live objects of this window, so all of these actions are local.

/** Opens a connection in a tab of its own. */
export const openTerminalConnection = createLocalAction<{
  connection: Connection;
  title?: string;
  /** The position of the new-tab screen from which it is opened. */
  targetTabPosition?: number;
}>("OPEN_TERMINAL_CONNECTION");

/** Creates a terminal's controller; a terminal in a workspace connects at once. `id` is the terminal's. */
export const addConnectionController = createLocalAction<{
  id: string;
  connection: Connection;
  isTerminalConnection?: boolean;
  connectionOrigin?: string;
}>("ADD_CONNECTION_CONTROLLER");

/** Restarts a failed or waiting connection in a workspace. */
export const startOver = createLocalAction<{
  connectionControllerId: string;
  /** Keeps the user's choice of passkeys. */
  shouldPreserveKeyloomContext?: boolean;
  skipConnectionFailed?: boolean;
}>("START_OVER");

/** Releases what the window holds for terminals that have left the state. */
export const disposeTerminalsInSingletons = createLocalAction<TerminalRecord[]>(
  "DISPOSE_TERMINALS_IN_SINGLETONS",
);

/** Stops the watchers of the controller with this id. */
export const closeTerminalChannels = createLocalAction<string>("CLOSE_TERMINAL_CHANNELS");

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

interface TerminalSession {
  terminal: Omit<TerminalRecord, "connectionFlow">;
  connection: Connection;
  windowId: number;
}

export const singleTerminalSessionStarted = createLocalAction<TerminalSession>(
  "SINGLE_TERMINAL_SESSION_STARTED",
);
export const singleTerminalSessionFinished = createLocalAction<Connection>(
  "SINGLE_TERMINAL_SESSION_FINISHED",
);
