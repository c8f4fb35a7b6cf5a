import { call, put, select, spawn } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import type { WindowSingletons } from "../window-singletons.ts";

type Controllers = WindowSingletons["controllerMap"];

/** Reconnects dropped terminals. Those with the same login do not send a password at once that may have changed. */
export function* reconnectTerminals(
  controllerMap: Controllers,
  terminalIds: readonly string[],
  connectionOrigin: string,
): Workflow {
  // The one on screen goes first, where the user sees what it asks.
  const active = getActiveTerminal(yield* select(), windowId())?.id;
  const ids = terminalIds.toSorted((a, b) => Number(b === active) - Number(a === active));
  const logins = Map.groupBy(ids, (id) => loginOf(controllerMap.get(id)?.connection) ?? id);
  for (const ids of logins.values()) yield* spawn(reconnectLogin, controllerMap, ids, connectionOrigin);
}

/** The first one tries alone. Whatever the server refuses it would be refused to all, until the account is locked. */
function* reconnectLogin(
  controllerMap: Controllers,
  [first, ...others]: string[],
  connectionOrigin: string,
): Workflow {
  const reconnect = (terminalId: string) => put(reconnectTerminal({ terminalId, connectionOrigin }));
  const isRefused = controllerMap.get(first)?.untilJudged();
  yield* reconnect(first!);
  if (others.length === 0) return;
  if (!(yield* call(() => isRefused))) {
    for (const id of others) yield* reconnect(id);
    return;
  }
  for (const id of others) {
    const mediator = controllerMap.get(id)?.mediator;
    // The user may have reconnected it meanwhile.
    if (!mediator || mediator.currentConnection) continue;
    yield* put(removeTerminalFromReconnectQueue({ id }));
    void mediator.printNotice("The server has refused the login. Press Enter to reconnect.");
  }
}

const loginOf = (connection: Connection | undefined) =>
  connection?.username && `${connection.username}@${connection.host.address}:${connection.port}`;
