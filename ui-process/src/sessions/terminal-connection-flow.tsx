import { type ReactNode, useEffect, useMemo, useReducer, useState } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { tryToConnect } from "#shared/actions/terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { FlowRecord } from "#shared/connecting/connection-flow-steps.ts";
import { updateHostKeyloomContext } from "#shared/connecting/keyloom-contexts.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { hostByIdSelector, sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { continueConnection } from "#shared/state/terminals.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { AnimatedConnectionFlow } from "../connection-flow/animated-connection-flow.tsx";
import type { StartOverOptions } from "../connection-flow/connection-attempt.ts";
import type { SetConnectionOptions } from "../connection-flow/connection-flow-delegate.ts";
import { hopsOf } from "../connection-flow/connection-flow-requests.ts";
import { resolveCurrentStep } from "../connection-flow/current-step.ts";
import { FlowPanel } from "../connection-flow/flow-panel.tsx";
import { showsConnectionFlow } from "../connection-flow/shows-connection-flow.ts";
import { takeAnswers } from "../connection-flow/take-answers.ts";
import { startOver } from "./connection-actions.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { connectionChanged } from "./session-steps.ts";

interface TerminalConnectionFlowProps {
  connectionController: ConnectionController;
  onClose: () => void;
  isTabActive?: boolean;
  isCloseButtonVisibleWithoutStep?: boolean;
  /** Drawn over the flow, and under the panels that it opens. */
  children?: ReactNode;
}

/** Shows how the connection of a workspace's terminal is being made, and asks what it needs. */
export function TerminalConnectionFlow(props: TerminalConnectionFlowProps) {
  const { mediator, connection } = props.connectionController;
  const flow = useSelector((state: RootState) => getTerminal(state, mediator.id)?.connectionFlow);
  if (!flow || (!showsConnectionFlow(connection) && !flow.isConnectionError)) return props.children;
  return <WorkspaceConnectionFlowView key={connection.id} {...props} flow={flow} />;
}

function WorkspaceConnectionFlowView({
  connectionController: controller,
  onClose,
  isTabActive = true,
  isCloseButtonVisibleWithoutStep,
  children,
  flow,
}: TerminalConnectionFlowProps & { flow: FlowRecord }) {
  const [isShowLogs, setShowLogs] = useState(false);
  const actions = useControllerActions(controller, () => setShowLogs(false));
  useUpdatesOf(controller);
  const { connection, requests } = controller;
  const hops = hopsOf(requests.requests);
  return (
    <AnimatedConnectionFlow isSuccess={flow.isConnected}>
      <FlowPanel
        connection={connection}
        activeConnection={hops.at(-1) ?? connection}
        flow={flow}
        currentStep={useCurrentStep(controller, flow)}
        logs={[...requests.logs]}
        hostChainCount={connection.host.getHostChainCount()}
        currentChainIndex={hops.length}
        isLogsSwitchVisible={requests.logs.length > 0}
        isShowLogs={isShowLogs}
        onToggleShowLogs={() => setShowLogs(!isShowLogs)}
        // Once connected, the terminal underneath gets the keyboard.
        isTabActive={isTabActive && !flow.isConnected}
        onClose={onClose}
        isCloseButtonVisibleWithoutStep={isCloseButtonVisibleWithoutStep}
        {...actions}
      />
      {children}
    </AnimatedConnectionFlow>
  );
}

/** Re-renders when the connecting code has logged or asked something. */
function useUpdatesOf({ requests }: ConnectionController): void {
  const [, update] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const listeners = new DisposableStore()
      .add(requests.onLog.subscribe(update))
      .add(requests.onRequest.subscribe(update));
    return () => listeners.dispose();
  }, [requests]);
}

/** Each question is answered once, however often its step is rendered. */
function useCurrentStep({ mediator, requests }: ConnectionController, { currentStep }: FlowRecord) {
  const dispatch = useDispatch();
  return useMemo(
    () =>
      resolveCurrentStep({ currentStep }, requests.find(currentStep?.requestId), (options) =>
        dispatch(continueConnection({ terminalId: mediator.id, ...options })),
      ),
    [mediator, requests, currentStep, dispatch],
  );
}

function useControllerActions(controller: ConnectionController, hideLogs: () => void) {
  const { id } = controller.mediator;
  const store = useStore<RootState>();
  const update = (connection: Connection) =>
    controller.updateConnection(connection, id, sshKnownHostsSelector(store.getState()));

  /** The host may have been edited since the connection was made. */
  const refresh = (given: Connection) => {
    const state = store.getState();
    const stored = hostByIdSelector(state, given.host.local_id);
    if (!stored) return;
    const former = controller.connection;
    const connection = former.clone({ host: withConnectionPath(stored, state.entities.hosts) });
    update(connection);
    for (const action of connectionChanged(state, id, { former, connection })) store.dispatch(action);
  };

  return {
    setConnection: (connection: Connection, options: SetConnectionOptions = {}) => {
      const { shouldNotifyUpdate = true, onSetConnection } = options;
      if (shouldNotifyUpdate) refresh(connection);
      else
        update(takeAnswers(controller.connection, connection, hopsOf(controller.requests.requests).length));
      onSetConnection?.();
    },
    onTryToConnect: (connection: Connection) => {
      update(connection);
      store.dispatch(tryToConnect({ connectionControllerId: id }));
    },
    onStartOver: ({ shouldPreserveKeyloomContext, skipConnectionFailed }: StartOverOptions = {}) => {
      hideLogs();
      controller.forgetAnswers(id);
      refresh(controller.connection);
      const options = { shouldPreserveKeyloomContext, skipConnectionFailed };
      store.dispatch(startOver({ connectionControllerId: id, ...options }));
    },
    updateKeyloomContext: (changes: Parameters<typeof updateHostKeyloomContext>[2]) => {
      const { connection, requests } = controller;
      const { host } = hopsOf(requests.requests).at(-1) ?? connection;
      const contexts = updateHostKeyloomContext(connection.perHostKeyloomContexts, host, changes);
      update(connection.clone({ perHostKeyloomContexts: contexts }));
    },
  };
}
