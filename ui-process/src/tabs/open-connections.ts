import { call, put, select, take, takeEvery } from "typed-redux-saga";
import { openSharedHostFromDeepLink, openSshAddressFromDeepLink } from "#shared/actions/deep-links.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { openConnectionsInExistedWindow } from "#shared/actions/windows.ts";
import {
  Connection,
  type ConnectionInit,
  type TransferableConnection,
} from "#shared/connecting/connection.ts";
import { getHostDefaultConnectAction } from "#shared/connecting/quick-connect.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { SharedHostLink, SshLink } from "#shared/links/deeplink.ts";
import { Host } from "#shared/records/host.ts";
import { isAuthorizedSelector, setAuthorized } from "#shared/state/authorized.ts";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import { localTerminalPathSelector } from "#shared/state/local-terminal-path.ts";
import { localhostSelector, refreshLocalhost, setLocalhost } from "#shared/state/localhost.ts";
import { openLocalTerminal, openSerialConnection, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { removeTerminal } from "#shared/state/terminals.ts";
import {
  getTerminal,
  getTerminalByConnectionIdSelector,
  selectTabByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { openTerminalConnection } from "../sessions/connection-actions.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";

const isForThisWindow = (payload: { windowId: number }) => payload.windowId === windowId();

/** Opens connections in this window on request from a menu, a shortcut, a link or another process. */
export function* watchOpening({ dispatch }: Pick<WindowSingletons, "dispatch">): Workflow {
  const open = (fields: ConnectionInit, options: OpenOptions) => openConnection(dispatch, fields, options);

  yield* takeEvery(openLocalTerminal, function* ({ payload }): Workflow {
    if (!isForThisWindow(payload)) return;
    if (getEnvironment().isSandbox) {
      const host = yield* obtainLocalhost();
      if (host) yield* open({ protocol: "ssh", host }, payload);
      return;
    }
    const shellPath = yield* select(localTerminalPathSelector);
    yield* open({ protocol: "local", shellPath }, payload);
  });
  yield* takeEvery(openSerialConnection, function* ({ payload }): Workflow {
    if (!isForThisWindow(payload)) return;
    yield* open({ protocol: "serial" }, { ...payload, connectionOrigin: payload.source });
  });
  yield* takeEvery(openSshAddressFromDeepLink, function* ({ payload }): Workflow {
    if (!isForThisWindow(payload)) return;
    yield* call(recordsAreLoaded);
    yield* open(quickConnectionTo(payload), { connectionOrigin: "SSH Link", isExpected: false });
  });
  yield* takeEvery(openSharedHostFromDeepLink, function* ({ payload }): Workflow {
    if (!isForThisWindow(payload)) return;
    yield* call(recordsAreLoaded);
    const hosts = yield* select(allHostsSelector);
    // Anybody can write a link: a stored host takes nothing from it, or its credentials would go to the link's address.
    const host = hosts.find(({ id }) => id !== null && String(id) === payload.id);
    const stored = host && { host, protocol: getHostDefaultConnectAction(host) ?? "ssh" };
    const origin = { connectionOrigin: "Host Sharing Link", isExpected: false };
    yield* open(stored ?? quickConnectionTo(payload), origin);
  });
  yield* takeEvery(openConnectionsInExistedWindow, function* ({ payload }): Workflow {
    if (!isForThisWindow(payload)) return;
    yield* call(recordsAreLoaded);
    for (const { connection, tabTitle: title, ...origin } of payload.connections) {
      const joined = yield* select(findSharedSession, connection);
      // A terminal that is shared again keeps its id, but the tab of a failed join holds the old link.
      const isStale = joined?.connectionProtocol === "stream" && joined.connectionProcess === "error";
      const tab = joined && !isStale && (yield* select(selectTabByTerminalId, joined.id));
      if (tab) yield* put(openTab(tab.id));
      else {
        if (isStale && isForThisWindow(joined)) yield* closeAndWait(joined.id);
        const { delegate: _, abortController: __, analyticsHelper: ___, ...fields } = connection;
        yield* open(fields, { title, ...origin });
      }
    }
  });
}

/** A sandbox has no shell of the machine, so it logs in over SSH. The user is asked for that login once. */
function* obtainLocalhost(): Workflow<Host | undefined> {
  if (!(yield* callRequest(refreshLocalhost, undefined))) {
    const { LocalhostCredentialsDialog } = yield* call(
      () => import("../connection-flow/localhost-credentials-dialog.tsx"),
    );
    const credentials = yield* call(() => LocalhostCredentialsDialog({}));
    if (credentials) yield* callRequest(setLocalhost, credentials);
  }
  return yield* select(localhostSelector);
}

function quickConnectionTo(link: SshLink & Partial<SharedHostLink>): ConnectionInit {
  const { address, port, username, label, os } = link;
  const identity = username ? { is_visible: false, username } : null;
  const host = new Host({ address, label, os_name: os, ssh_config: { port, identity } });
  return { protocol: "ssh", host, quick: true };
}

/** The old tab must be gone before a new one takes its place, or that would get a number after its title. */
function* closeAndWait(terminalId: string): Workflow {
  yield* put(closeTerminal(terminalId));
  while (yield* select(getTerminal, terminalId)) yield* take(removeTerminal.type);
}

/** The terminal that shows another person's terminal already. */
const findSharedSession = (state: RootState, { protocol, id }: TransferableConnection) =>
  protocol === "stream" ? getTerminalByConnectionIdSelector(state, id) : undefined;

interface OpenOptions {
  title?: string;
  connectionOrigin?: string;
  acquisitionChannel?: string;
  targetTabPosition?: number;
  /** False for what another program opens, perhaps while the user types here. */
  isExpected?: boolean;
}

/** Opens a connection in a tab of its own. */
export function* openConnection(
  dispatch: WindowSingletons["dispatch"],
  fields: ConnectionInit,
  options: OpenOptions = {},
): Workflow {
  const { title, targetTabPosition, isExpected, connectionOrigin, acquisitionChannel } = options;
  const state: RootState = yield* select();
  const connection = setUpConnection(new Connection(fields), state, dispatch);
  connection.analyticsHelper?.connectionInitiated({ connectionOrigin, acquisitionChannel });
  yield* put(openTerminalConnection({ connection, title, targetTabPosition, isExpected }));
}

/** Waits until the window has the user's hosts, keys and known hosts. */
function* recordsAreLoaded(): Workflow {
  while (!(yield* select(isAuthorizedSelector))) yield* take(setAuthorized.type);
}
