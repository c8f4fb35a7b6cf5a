import type { Store } from "@reduxjs/toolkit";
import { saveHostOS } from "#shared/actions/entities.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";
import { withoutCredentials } from "#shared/connecting/without-credentials.ts";
import { terminalEmulationTypeSelector } from "#shared/state/terminal-settings.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import type { ConnectionAttempt, Connector } from "../connection-flow/connection-attempt.ts";
import { ConnectionFlowDelegate, type FlowOrigin } from "../connection-flow/connection-flow-delegate.ts";
import { finishSessionLogWriting } from "./connection-actions.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

/** Returns the connector that opens a shell in a terminal, after closing any existing session. */
export function createStartConnection(
  mediator: TerminalMediator,
  attempt: ConnectionAttempt,
  store: Pick<Store<UiState>, "getState" | "dispatch">,
): Connector {
  const { id } = mediator;
  let current: FlowOrigin = { props: null };
  return async (connection) => {
    // A terminal that has just got this tab may bring a shell that became ready while the tab was being drawn.
    if (mediator.isShellReady) return;
    // Ignore whatever the previous attempt still asks.
    current.props = null;
    const origin: FlowOrigin = { props: attempt.handlers };
    current = origin;
    if (mediator.currentConnection) await mediator.disconnect().catch(() => {});
    if (current !== origin) return;

    const state = store.getState();
    const delegate = extendDelegate(new ConnectionFlowDelegate(origin), {
      onSessionLogFinishedWriting: (failure) =>
        void store.dispatch(finishSessionLogWriting({ terminalId: id, failure })),
      onHostOSDetected: (os) => {
        const { currentConnection } = mediator;
        if (!os || !currentConnection) return;
        currentConnection.host.os_name = os;
        store.dispatch(saveHostOS({ host: withoutCredentials(currentConnection.host), os, terminalId: id }));
      },
    });
    const started = mediator.startConnection(
      connection.clone({
        abortController: new AbortController(),
        delegate,
      }),
      { termString: terminalEmulationTypeSelector(state) },
    );
    attempt.setConnection(started, { shouldNotifyUpdate: false });
  };
}
