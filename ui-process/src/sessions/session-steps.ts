// The steps of a terminal's session. A terminal in its own tab is connected by React components, one in a workspace
// by workflows; both use these functions, so a feature that follows sessions only has to hook in here.
import type { Action } from "#shared/actions/create-action.ts";
import { terminalError } from "#shared/actions/terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionError } from "#shared/connecting/connection-error.ts";
import { StartupContextSnippet } from "#shared/connecting/startup-context-snippet.ts";
import { hostForAllProcesses } from "#shared/connecting/without-credentials.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab } from "#shared/state/tab-record.ts";
import { updateTitleOfTab } from "#shared/state/tab-titles.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  selectAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import {
  establishTerminalConnection,
  terminalDisconnect,
  updateTerminal,
  updateTerminalTab,
} from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  getTerminal,
  selectTabByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { type PrepareOptions, prepareAttempt } from "../connection-flow/prepare-attempt.ts";
import {
  preCreateHistory,
  singleTerminalSessionFinished,
  singleTerminalSessionStarted,
} from "./connection-actions.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

interface Session {
  terminalId: string;
  connection: Connection;
  /** Whether this step is passed on to the connection history. */
  recordsHistory?: boolean;
}

/** Prepares an attempt to open a shell. Unless the caller decides, the settings choose shell integration. */
export function prepareSessionAttempt(
  state: RootState,
  connection: Connection,
  { enableShellIntegration = wantsShellIntegration(state, connection), ...options }: PrepareOptions = {},
): Connection {
  return prepareAttempt(state, connection, { ...options, enableShellIntegration });
}

/** A local shell always gets shell integration; a remote one only while autocomplete is on. */
function wantsShellIntegration(state: RootState, { protocol }: Connection): boolean {
  const disabledUntil = selectAutocompleteDisabledUntilTimestamp(state);
  const isAutocompleteOn =
    disabledUntil !== AUTOCOMPLETE_ACTIVATION_STATE.DISABLED && disabledUntil <= Date.now();
  return protocol === "local" || isAutocompleteOn;
}

/** The actions to dispatch when the shell is ready. */
export function sessionStarted(
  state: RootState,
  { terminalId, connection, recordsHistory = true }: Session,
): Action[] {
  const actions: Action[] = [];
  const record = getTerminal(state, terminalId);
  if (record) {
    const { connectionFlow: _, ...terminal } = record;
    actions.push(singleTerminalSessionStarted({ terminal, connection, windowId: windowId() }));
  }
  if (recordsHistory) actions.push(preCreateHistory({ terminalId, connection }));
  return [...actions, establishTerminalConnection(terminalId)];
}

/** The actions to dispatch when the connection has got another host or protocol, or its host was edited. */
export function connectionChanged(
  state: RootState,
  terminalId: string,
  { former, connection }: { former: Connection; connection: Connection },
): Action[] {
  const record = getTerminal(state, terminalId);
  if (!record) return [];
  const title = updateTitleOfTab(record.title, former, connection);
  const changes = {
    host: hostForAllProcesses(connection.host),
    colorScheme: colorSchemeSelector(state, connection.colorScheme),
    title,
    connectionProtocol: connection.protocol,
  };
  const tab = selectTabByTerminalId(state, terminalId);
  return [
    updateTerminal({ id: terminalId, changes }),
    ...(isTerminalTab(tab) ? [updateTerminalTab({ id: tab.id, changes: { title } })] : []),
  ];
}

const terminalsThatRanTheirSnippet = new WeakSet<TerminalMediator>();

/** What to run now that the shell is ready. A snippet that the user ran on several hosts is not repeated by a reconnect. */
export function takeStartupSnippet(
  mediator: TerminalMediator,
  { startupSnippet }: Connection,
): Snippet | null {
  const isRunOnce =
    startupSnippet instanceof StartupContextSnippet &&
    startupSnippet.snippetOrigin === "snippetMultiExecution";
  if (!isRunOnce) return startupSnippet;
  if (terminalsThatRanTheirSnippet.has(mediator)) return null;
  terminalsThatRanTheirSnippet.add(mediator);
  return startupSnippet;
}

/** The actions to dispatch when an attempt fails. `logs` is the attempt's connection log. */
export function attemptFailed(
  { terminalId: id, connection, recordsHistory = true }: Session,
  error: ConnectionError,
  logs: readonly string[],
): Action[] {
  return [
    ...(recordsHistory
      ? [preCreateHistory({ terminalId: id, connection, errorMessage: error.message })]
      : []),
    // A refused login must not be retried automatically along with the sessions that dropped.
    error.possibleToReconnect({ logs }) ? terminalError({ id }) : removeTerminalFromReconnectQueue({ id }),
  ];
}

/** The actions to dispatch when a running session loses its connection. */
export function sessionDropped(terminalId: string, connection: Connection | undefined): Action[] {
  return [
    terminalDisconnect(terminalId),
    ...(connection ? [singleTerminalSessionFinished(connection)] : []),
    terminalError({ id: terminalId }),
  ];
}
