import { call, put, select, spawn } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import type { ConnectionController } from "../connection-controller.ts";
import type { WindowSingletons } from "../window-singletons.ts";

/**
 * Reconnects dropped terminals. Of those that need the same login, be it at a jump host, one tries it alone: whatever
 * the server refuses it would be refused to all, until the account is locked.
 */
export function* reconnectTerminals(
  controllerMap: WindowSingletons["controllerMap"],
  terminalIds: readonly string[],
  connectionOrigin: string,
): Workflow {
  // The one on screen goes first, where the user sees what it asks.
  const active = getActiveTerminal(yield* select(), windowId())?.id;
  const ids = terminalIds.toSorted((a, b) => Number(b === active) - Number(a === active));
  /** For each login, whether the terminal that tries it is refused. */
  const refusals = new Map<string, Promise<boolean>>();
  for (const id of ids) {
    const controller = controllerMap.get(id);
    if (!controller) continue;
    const logins = loginsOf(controller.connection);
    const isRefused = Promise.all(logins.map((login) => refusals.get(login))).then((all) =>
      all.includes(true),
    );
    for (const login of logins) {
      if (refusals.has(login)) continue;
      refusals.set(
        login,
        isRefused.then((isRefused) => !isRefused && controller.untilJudged(login)),
      );
    }
    yield* spawn(reconnectUnlessRefused, controller, isRefused, connectionOrigin);
  }
}

function* reconnectUnlessRefused(
  { mediator }: ConnectionController,
  isRefused: Promise<boolean>,
  connectionOrigin: string,
): Workflow {
  const { id } = mediator;
  if (!(yield* call(() => isRefused)))
    return void (yield* put(reconnectTerminal({ terminalId: id, connectionOrigin })));
  // The user may have reconnected it meanwhile.
  if (mediator.currentConnection) return;
  yield* put(removeTerminalFromReconnectQueue({ id }));
  void mediator.printNotice("The login has failed in another terminal. Press Enter to reconnect.");
}

/** The logins that a connection takes: those at its jump hosts, and then its own. */
export function loginsOf(connection: Connection): string[] {
  const hops = connection.host.connectionPath.slice(0, -1);
  return [...hops.map((host) => connection.clone({ host, protocol: "ssh" })), connection]
    .filter(({ username }) => username)
    .map(loginOf);
}

export const loginOf = ({ username, host, port }: Connection): string =>
  `${username}@${host.address}:${port}`;
