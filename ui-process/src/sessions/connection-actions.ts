import { createLocalAction } from "#shared/actions/create-action.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";

// Connections are live objects of this window, so all of these stay in it.

/** Opens a connection in a tab of its own. */
export const openTerminalConnection = createLocalAction<{
  connection: Connection;
  title?: string;
  /** Where the new-tab screen stands from which it is opened. */
  targetTabPosition?: number;
}>("OPEN_TERMINAL_CONNECTION");

/** Gives a terminal what it connects with; one in a workspace connects at once. `id` is the terminal's. */
export const addConnectionController = createLocalAction<{
  id: string;
  connection: Connection;
  isTerminalConnection?: boolean;
  connectionOrigin?: string;
}>("ADD_CONNECTION_CONTROLLER");

/** Begins a failed or waiting connection of a workspace anew. */
export const startOver = createLocalAction<{
  connectionControllerId: string;
  /** Keeps what the user has chosen among the passkeys. */
  shouldPreserveKeyloomContext?: boolean;
  skipConnectionFailed?: boolean;
}>("START_OVER");

/** Releases what the window holds for terminals that have left the state. */
export const disposeTerminalsInSingletons = createLocalAction<TerminalRecord[]>(
  "DISPOSE_TERMINALS_IN_SINGLETONS",
);

/** Ends all that follows the controller of this id. */
export const closeTerminalChannels = createLocalAction<string>("CLOSE_TERMINAL_CHANNELS");

/** A connection is made, or has failed with a message: it may get its entry in the history. */
export const preCreateHistory = createLocalAction<{
  terminalId: string;
  connection: Connection;
  errorMessage?: string;
}>("PRE_CREATE_HISTORY");

/** The recording of a terminal's session is complete. */
export const finishSessionLogWriting = createLocalAction<string>("FINISH_SESSION_LOG_WRITING");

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
