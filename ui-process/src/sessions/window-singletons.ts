import { createContext, useContext } from "react";
import { borrowServiceProcess } from "#page-bridge/service-process.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { Dispose } from "#shared/dispose.ts";
import type { StoreForUi } from "../app/window/create-store-for-ui.ts";
import { createServiceProviders, type ServiceProviders } from "../services/service-providers.ts";
import { sessionLogSignals } from "../services/session-log-signals.ts";
import { followShell } from "../terminal/follow-shell.ts";
import { broadcastInput } from "./broadcast-input.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { ConnectionControllerMap } from "./connection-controller-map.ts";
import { markUnreadOutput } from "./mark-unread-output.ts";
import { noticeDroppedLines } from "./notice-dropped-lines.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";
import { TerminalMediatorPool } from "./terminal-mediator-pool.ts";
import type { TerminalSharing } from "./terminal-sharing.ts";

/** The live objects of a window's terminals. The state refers to them by terminal id. */
export interface WindowSingletons extends StoreForUi {
  dispatch: (action: Action) => unknown;
  controllerMap: ConnectionControllerMap<ConnectionController>;
  mediatorPool: TerminalMediatorPool;
  serviceProviders: ServiceProviders;
}

declare global {
  /** For debugging and testing a running window. */
  var singletonsForUi: WindowSingletons;
}

export function createWindowSingletons(
  { store, runner }: StoreForUi,
  sharing: TerminalSharing,
  /** Lets a feature follow each of the window's terminals for as long as it exists. */
  followTerminal?: (mediator: TerminalMediator) => Dispose,
): WindowSingletons {
  const { dispatch, getState } = store;
  const serviceProviders = createServiceProviders({
    borrow: borrowServiceProcess,
    decisions: sessionLogSignals,
    getHosts: () => getState().entities.hosts,
  });
  const mediatorPool: TerminalMediatorPool = new TerminalMediatorPool(
    sharing,
    (connection) => serviceProviders.select(connection),
    (mediator) => {
      mediator.disposables
        .add(followShell(mediator.terminalApi, dispatch, () => !mediator.wasSetUpLate))
        .add(markUnreadOutput(mediator, store))
        .add(noticeDroppedLines(mediator, store))
        .add(broadcastInput(mediator, mediatorPool, getState));
      if (followTerminal) mediator.disposables.add(followTerminal(mediator));
    },
  );
  const singletons: WindowSingletons = {
    store,
    runner,
    dispatch,
    controllerMap: new ConnectionControllerMap(),
    mediatorPool,
    serviceProviders,
  };
  globalThis.singletonsForUi = singletons;
  return singletons;
}

const Context = createContext<WindowSingletons | undefined>(undefined);

export const WindowSingletonsProvider = Context;

export function useWindowSingletons(): WindowSingletons {
  const singletons = useContext(Context);
  if (!singletons) throw new Error("WindowSingletonsProvider is missing upper in the tree");
  return singletons;
}
