import { call, put, select, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { savePortForwardingRuleInteraction } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { patchEntities, updateEntities } from "#shared/state/entities.ts";
import { entityByIdSelector, portForwardingRulesSelector } from "#shared/state/entity-selectors.ts";
import {
  forwardingConnected,
  forwardingsOfWindow,
  startingRuleIdSelector,
  stopForwarding,
} from "#shared/state/port-forwardings.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { windowId } from "../../base/window/window-identity.ts";
import type { Tunnel } from "./tunnel.ts";

/** The window's running tunnels, by their rule's local id. */
const tunnels = new Map<number, Tunnel>();

export const ruleByIdSelector = (state: UiState, localId: number | undefined) =>
  entityByIdSelector(state, portForwardingRulesSelector, localId);

/** Takes over a tunnel that has started, and reports it if it ends without being stopped. */
export function* keepTunnel(localId: number, tunnel: Tunnel): Workflow {
  // The rule may have been cancelled before its flow was unmounted.
  if ((yield* select(startingRuleIdSelector, windowId())) !== localId) return tunnel.close();
  tunnel.leaveFlow();
  tunnels.set(localId, tunnel);
  yield* put(forwardingConnected({ localId, openRule: tunnel.rule }));
  yield* put(savePortForwardingRuleInteraction.request({ localId, date: new Date() }));

  // Without this, the rule would look as if it worked, while each connection to it is closed at once.
  const forbidden = yield* call(() => Promise.race([tunnel.forbidden, tunnel.ended.then(() => undefined)]));
  if (forbidden && tunnels.get(localId) === tunnel) {
    const rule = yield* select(ruleByIdSelector, localId);
    const reason = `The server does not forward connections to ${forbidden}.`;
    yield* put(failureNotice(`Forwarding refused: ${rule?.displayLabel}`, reason));
  }

  const reason = yield* call(() => tunnel.ended);
  if (tunnels.get(localId) === tunnel) yield* reportEnd(localId, reason);
}

function* reportEnd(localId: number, reason: string): Workflow {
  const rule = yield* select(ruleByIdSelector, localId);
  yield* put(stopForwarding(localId));
  yield* put(failureNotice(`Forwarding stopped: ${rule?.displayLabel}`, reason));
}

/** Closes this window's tunnels of rules that are stopped or removed, and all of them on logout. */
export function* watchForwardings(): Workflow {
  yield* takeEvery(stopForwarding, ({ payload: localId }) => {
    tunnels.get(localId)?.close();
    tunnels.delete(localId);
  });
  // A rule also goes with its host, with that host's group, or by a sync, so only the stored rules can tell.
  yield* takeEvery([updateEntities.type, patchEntities.type], () =>
    stopWhere((state, localId) => !ruleByIdSelector(state, localId)),
  );
  yield* takeEvery(logout.request.type, () => stopWhere(() => true));
  // A page that was loaded again, as after a crash, has lost the tunnels of the former one.
  const state: UiState = yield* select();
  for (const { localId } of forwardingsOfWindow(state, windowId()).toReversed())
    if (!tunnels.has(localId)) yield* reportEnd(localId, "The window was loaded again.");
}

function* stopWhere(shouldStop: (state: UiState, localId: number) => boolean): Workflow {
  const state: UiState = yield* select();
  // The last one goes first, or each waiting rule would get its turn for a moment.
  for (const { localId } of forwardingsOfWindow(state, windowId()).toReversed()) {
    if (shouldStop(state, localId)) yield* put(stopForwarding(localId));
  }
}
