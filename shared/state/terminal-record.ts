import type { Connection, ConnectionProtocol } from "../connecting/connection.ts";
import { showsConnectionFlow } from "../connecting/shows-connection-flow.ts";
import { hostForAllProcesses } from "../connecting/without-credentials.ts";
import type { HostFields } from "../records/host.ts";
import type { ColorSchemeRecord } from "../terminal/built-in-color-schemes.ts";

/** The state of a connection; "blocked" means that it waits for the user. */
export type ConnectionProcess = "connecting" | "blocked" | "succeeded" | "error";

/** The command that runs in a terminal, or ran last, as shell integration tells it. */
export interface ActiveCommand {
  command: string;
  /** The command has run long enough to be shown as running. */
  isDurational: boolean;
  exitCode?: number;
  endTimestamp?: number;
  /** The user has seen the result. */
  isRead: boolean;
  /** The command was typed by the restoration of a saved session. */
  isRestorationCommand: boolean;
  [detail: string]: unknown;
}

/** One terminal session, as all processes know it. Its live objects stay in its window, under the same id. */
export interface TerminalRecord {
  id: string;
  title: string;
  windowId: number;
  host: HostFields;
  connectionId: string;
  colorScheme: ColorSchemeRecord;
  /** The user shares this terminal live. */
  isMultiplayer: boolean;
  /** The user has stopped sharing it, so teammates cannot start that again. */
  isSharingStopped?: boolean;
  /** Whether the terminal has the focus; at most one in all windows does. */
  isActive: boolean;
  /** When the connection last dropped, in milliseconds. */
  disconnectTimestamp: number | null;
  /** The connection has been up at least once. */
  connectionEstablished: boolean;
  connectionProcess: ConnectionProcess;
  osName?: string;
  backspaceMode: HostFields["backspace"];
  zoom: number | null;
  connectionProtocol: ConnectionProtocol | null;
  localFontFamily: string | null;
  autocompleteState: "follows-global-setting" | "disabled";
  connectionHostLocalId: number | null;
  isEditingTitle: boolean;
  hasUnreadOutput?: boolean;
  /** The entry of a workspace template that the terminal stands for. */
  workspaceTerminalId?: string;
  /** The progress of restoring the saved directory and command. */
  startupContextRestorationState?: "restoring" | "restored" | "skipped" | "canceled";
  /** The flow of its connection covers the terminal, and waits for the answer to this question. */
  connectionFlow?: { question: string | null } | null;
  cwd?: string;
  /** The directory in which its shell begins. */
  homeDirectory?: string;
  activeCommand?: ActiveCommand;
}

export function createTerminalObject(
  id: string,
  title: string,
  windowId: number,
  colorScheme: ColorSchemeRecord,
  connection: Connection,
): TerminalRecord {
  const { host } = connection;
  return {
    id,
    title,
    windowId,
    host: hostForAllProcesses(host),
    connectionId: connection.id,
    colorScheme,
    isMultiplayer: false,
    isActive: true,
    disconnectTimestamp: null,
    connectionEstablished: false,
    connectionProcess: "connecting",
    ...(host.os_name && { osName: host.os_name }),
    backspaceMode: host.backspace,
    zoom: null,
    connectionProtocol: connection.protocol,
    localFontFamily: null,
    autocompleteState: "follows-global-setting",
    connectionHostLocalId: host.local_id,
    isEditingTitle: false,
    connectionFlow: showsConnectionFlow(connection) ? { question: null } : null,
  };
}

/** A connected terminal of the user's own: neither a replay nor somebody else's. */
export const isShareable = ({ connectionProcess, connectionProtocol }: TerminalRecord): boolean =>
  connectionProcess === "succeeded" &&
  connectionProtocol !== "stream" &&
  connectionProtocol !== "session-log";
