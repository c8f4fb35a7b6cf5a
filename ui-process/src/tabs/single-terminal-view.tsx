import { useEffect, useEffectEvent, useReducer, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import {
  activateTerminal,
  reconnectTerminal,
  terminalDisconnect,
  updateTerminal,
} from "#shared/state/terminals.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { useThemeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import { SessionLogFetchingStatus } from "../logs/session-log-fetching-status.tsx";
import { ReconnectHotkey } from "../sessions/reconnect/reconnect-hotkey.tsx";
import { completeStart } from "../sessions/session-workflows.ts";
import { TerminalConnection } from "../sessions/terminal-connection.tsx";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { useWindowSingletons } from "../sessions/window-singletons.ts";
import { WithSidePanel } from "../side-panel/with-side-panel.tsx";
import { SplitDropAreas } from "./drag/split-drop-areas.tsx";
import { SplitViewHint } from "./drag/split-view-hint.tsx";
import { TerminalSurface } from "./terminal-surface.tsx";

interface SingleTerminalViewProps {
  tabId: string;
  mediator: TerminalMediator;
  connection: Connection;
  /** The tab is the one that the window shows. */
  onScreen: boolean;
  onOutput: (terminalId: string) => void;
  scheme: ColorSchemeRecord;
  onCloseRequest: (tabId: string) => void;
}

const useStyles = defineStyles()({
  view: { position: "relative", height: "100%", overflow: "hidden" },
});

/** A tab with one terminal: first its connection flow, then the live session. */
export function SingleTerminalView({
  tabId,
  mediator,
  connection,
  onScreen,
  onOutput,
  scheme,
  onCloseRequest,
}: SingleTerminalViewProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const { id } = mediator;
  const { flowState, setFlowState, downloads } = useConnectionFlowState(mediator, connection);
  const { terminalColors } = useThemeColors(scheme);
  useEffect(() => {
    if (onScreen) dispatch(activateTerminal(id));
  }, [onScreen, dispatch, id]);

  const isClosing = useRef(false);
  const requestClose = () => {
    if (isClosing.current) return;
    isClosing.current = true;
    onCloseRequest(tabId);
  };
  if (flowState === "downloading") {
    const { localId, name } = connection.sessionLogData!;
    return (
      <div
        className={classes.view}
        style={{ background: scheme.backgroundColor, color: scheme.foregroundColor }}
      >
        <SessionLogFetchingStatus
          key={downloads}
          historyLocalId={localId!}
          fileName={name}
          onFetchingComplete={() => setFlowState("connecting")}
          onFetchingFailed={() => dispatch(terminalDisconnect(id))}
        />
      </div>
    );
  }
  return (
    <div className={cx(terminalColors, classes.view)} style={{ background: scheme.backgroundColor }}>
      <WithSidePanel
        mediator={mediator}
        tabId={tabId}
        scheme={scheme}
        onScreen={onScreen}
        isCovered={flowState === "connecting"}
      >
        <TerminalSurface
          mediator={mediator}
          connection={connection}
          scheme={scheme}
          onScreen={onScreen}
          isCovered={flowState === "connecting"}
        />
      </WithSidePanel>
      <SplitViewHint tabId={tabId} />
      <SplitDropAreas tabId={tabId} terminalId={id} disabled={!onScreen} />
      {flowState === "connecting" ? (
        <TerminalConnection
          key={id}
          mediator={mediator}
          onScreen={onScreen}
          onCloseRequest={requestClose}
          trackActivity
          connection={connection}
        />
      ) : (
        <ReconnectHotkey
          mediator={mediator}
          onCloseRequest={requestClose}
          singleTerminalConnection={connection}
          onOutput={onOutput}
        />
      )}
    </div>
  );
}

type FlowState = "downloading" | "connecting" | "closed";

function getInitialConnectionFlowState(
  { isShellReady }: TerminalMediator,
  connection: Connection,
): FlowState {
  if (isShellReady) return "closed";
  return connection.protocol === "session-log" && connection.sessionLogData?.localId
    ? "downloading"
    : "connecting";
}

/** "connecting" until a shell is ready, and again while a dropped one reconnects. A replay first needs its file. */
function useConnectionFlowState(mediator: TerminalMediator, connection: Connection) {
  const runner = useWorkflows();
  const dispatch = useDispatch();
  const singletons = useWindowSingletons();
  const [flowState, setFlowState] = useState(() => getInitialConnectionFlowState(mediator, connection));
  /** Each download gets a fresh status, also after one that has failed. */
  const [downloads, startDownload] = useReducer((count: number) => count + 1, 0);
  const { id } = mediator;
  const reconnect = useEffectEvent((connectionOrigin: string) => {
    connection.analyticsHelper?.connectionInitiated({ connectionOrigin });
    if (flowState !== "downloading") return setFlowState("connecting");
    dispatch(updateTerminal({ id, changes: { connectionProcess: "connecting" } }));
    startDownload();
  });
  useEffect(() => {
    if (!mediator.isShellReady) return;
    setFlowState("closed");
    runner.run(completeStart, singletons, id);
  }, [mediator, runner, singletons, id]);
  useEffect(() => {
    const listeners = new DisposableStore()
      .add(mediator.onShellReady.subscribe(() => setFlowState("closed")))
      .add(
        listenToActions<ReturnType<typeof reconnectTerminal>["payload"]>(
          runner,
          reconnectTerminal.type,
          ({ payload }) => {
            if (payload?.terminalId === id) reconnect(payload.connectionOrigin);
          },
        ),
      );
    return () => listeners.dispose();
  }, [mediator, runner, id]);
  return { flowState, setFlowState, downloads };
}
