/*
 * Shows the content of a tab that holds one terminal, with the split view hint and drop areas
 * beside it in the same container. A replay of a file that has no current connection goes through
 * a download view first; when the fetch completes, the parent leaves that view and tells the
 * controller to connect. A failed fetch is put in the store as a disconnect, and a later reconnect
 * action for the same terminal starts the fetch afresh.
 */
import { useEffect, useReducer, useState } from "react";
import { useDispatch } from "react-redux";
import { isReplayOfFile } from "#shared/connecting/session-log-data.ts";
import { reconnectTerminal, terminalDisconnect } from "#shared/state/terminal-connection.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { useThemeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import { SessionLogFetchingStatus } from "../logs/session-log-fetching-status.tsx";
import type { ConnectionController } from "../sessions/connection-controller.ts";
import { ConnectedTerminal } from "./connected-terminal.tsx";
import { SplitDropAreas } from "./drag/split-drop-areas.tsx";
import { SplitViewHint } from "./drag/split-view-hint.tsx";
import { useActivationOnScreen } from "./use-activation-on-screen.ts";

interface SingleTerminalViewProps {
  tabId: string;
  controller: ConnectionController;
  scheme: ColorSchemeRecord;
  /** The tab is the one that the window shows. */
  onScreen: boolean;
}

const useStyles = defineStyles()({
  view: { position: "relative", height: "100%", overflow: "hidden" },
});

/** A tab with one terminal. */
export function SingleTerminalView({ tabId, controller, scheme, onScreen }: SingleTerminalViewProps) {
  const { classes, cx } = useStyles();
  const { id } = controller.mediator;
  const { terminalColors } = useThemeColors(scheme);
  // The initializer runs on mount only. A view mounted again over a controller that already has a
  // current connection therefore skips the download and does not call connect a second time.
  const [isDownloading, setDownloading] = useState(
    () => isReplayOfFile(controller.connection) && !controller.mediator.currentConnection,
  );
  // Sits above the early return, so it also runs during a download and the order of hooks stays
  // the same.
  useActivationOnScreen(id, onScreen);

  if (isDownloading) {
    const finish = () => {
      setDownloading(false);
      controller.connect();
    };
    return <ReplayDownload controller={controller} scheme={scheme} onComplete={finish} />;
  }
  return (
    <div className={cx(terminalColors, classes.view)} style={{ background: scheme.backgroundColor }}>
      <ConnectedTerminal controller={controller} tabId={tabId} scheme={scheme} onScreen={onScreen} />
      <SplitViewHint tabId={tabId} />
      <SplitDropAreas tabId={tabId} terminalId={id} disabled={!onScreen} />
    </div>
  );
}

interface ReplayDownloadProps extends Pick<SingleTerminalViewProps, "controller" | "scheme"> {
  onComplete: () => void;
}

/** Fetches the file of a replay. After a failure, reconnecting the tab tries again. */
function ReplayDownload({ controller, scheme, onComplete }: ReplayDownloadProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { connection, mediator } = controller;
  const { id } = mediator;
  // The assertion rests on the parent's isReplayOfFile check. Without session log data this
  // destructuring would throw.
  const { localId, name } = connection.sessionLogData!;
  /** Each download gets a fresh status, also after one that has failed. */
  const [downloads, startDownload] = useReducer((count: number) => count + 1, 0);
  useEffect(
    () =>
      listenToActions<{ terminalId: string }>(runner, reconnectTerminal.type, ({ payload }) => {
        // Reconnect actions are matched by type alone, so those meant for other terminals are
        // dropped here.
        if (payload?.terminalId !== id) return;
        dispatch(updateTerminal({ id, changes: { connectionProcess: "connecting" } }));
        // Raises the count, for example from 0 to 1. It is the key of the status below, so React
        // discards the failed instance and mounts a new one.
        startDownload();
      }),
    [runner, dispatch, id],
  );
  return (
    <div
      className={classes.view}
      style={{ background: scheme.backgroundColor, color: scheme.foregroundColor }}
    >
      <SessionLogFetchingStatus
        key={downloads}
        historyLocalId={localId!}
        fileName={name}
        onFetchingComplete={onComplete}
        onFetchingFailed={() => dispatch(terminalDisconnect(id))}
      />
    </div>
  );
}
