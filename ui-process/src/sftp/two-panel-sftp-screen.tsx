/*
 * Shows the two panels of one `FileManager`, the running copies and the dialog for the question at
 * the head of the queue. The manager is created once per mounted screen, and effects connect it to
 * the window: log-outs reset it, a pending host id from the store opens in the right panel, and
 * window focus refreshes the files. The panels and the list of transfers get the same manager
 * object, so they act on the same state.
 */
import { useEffect, useRef, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { type LogoutRequest, logout } from "#shared/actions/account.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { useViewState } from "../base/events/view-state.ts";
import { guardClosing } from "../base/window/closing-guards.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { defineStyles, listenToActions, useWindowEventListener } from "../kit/index.ts";
import { useServiceProviders } from "../services/service-providers-context.ts";
import { FileManager } from "./file-manager.ts";
import { SftpPanelContainer } from "./panel/sftp-panel-container.tsx";
import { SftpDragAndDropContext } from "./sftp-drag-and-drop.tsx";
import { takePendingSftpHost } from "./sftp-slices.ts";
import { RunningTransfers } from "./transfers/running-transfers.tsx";
import { TransferDialog } from "./transfers/transfer-dialogs.tsx";

const useStyles = defineStyles()({
  screen: { position: "absolute", inset: 0, isolation: "isolate" },
  content: { display: "flex", flexDirection: "column", height: "100%" },
  panels: { display: "flex", flex: 1, minHeight: 0, overflowX: "auto" },
});

/** Two file panels side by side, and the copies between them. It stays mounted as long as its window lives. */
export function TwoPanelSftpScreen({ onScreen }: { onScreen: boolean }) {
  const { classes } = useStyles();
  const manager = useFileManager();
  // Only the first question is shown, and the next one takes its place when it leaves the queue.
  // Meanwhile the content is inert, while the dialog stays usable because it is rendered outside
  // that element.
  const [question] = useViewState(manager.transfers.questions.state).queue;
  useRefreshOnFocus(manager, onScreen);
  useEffect(() => guardClosing(() => manager.describeRunningWork()), [manager]);

  return (
    <div id="two-panel-mode" className={classes.screen}>
      <div inert={question !== undefined} className={classes.content}>
        <SftpDragAndDropContext
          onDropOnOtherPanel={({ panelId, items }) =>
            manager.copyToOtherPanel(panelId === manager.left.id ? manager.left : manager.right, items)
          }
        >
          {({ source, systemTarget }) => (
            <div className={classes.panels}>
              {[manager.left, manager.right].map((panel) => (
                <SftpPanelContainer
                  key={panel.id}
                  {...{ manager, panel, onScreen }}
                  isDragging={source !== undefined && source !== panel.id}
                  isUnderSystemDrag={systemTarget === panel.id}
                />
              ))}
            </div>
          )}
        </SftpDragAndDropContext>
        <RunningTransfers manager={manager} />
      </div>
      {question && <TransferDialog question={question} />}
    </div>
  );
}

/** The manager starts afresh after every log-out, and opens the hosts that other screens send here. */
function useFileManager(): FileManager {
  const store = useStore<UiState>();
  const providers = useServiceProviders();
  const runner = useWorkflows();
  // The initializer function runs only for the first render, so later renders keep the same
  // manager with its panels and copies.
  const [manager] = useState(() => new FileManager(store, providers));
  useEffect(() => {
    manager.reset();
    // Copies are discarded at the request, while the reset waits until the log-out has succeeded.
    // A request without `discardsUnsent` leaves the copies alone.
    const stopListening = [
      listenToActions(runner, logout.success.type, () => manager.reset()),
      // An upload that is given up needs its service host to clean up, which ends with the log-out.
      listenToActions<LogoutRequest | undefined>(runner, logout.request.type, ({ payload }) => {
        if (payload?.discardsUnsent) manager.transfers.discardAll();
      }),
    ];
    return () => {
      for (const stop of stopListening) stop();
    };
  }, [manager, runner]);

  const pendingHostId = useSelector((state: UiState) => state.pendingSftpHostId);
  useEffect(() => {
    if (pendingHostId === null) return;
    // The pending id is taken from the store before the lookup, so a host that is no longer found
    // is not tried again. The lookup still works, since this render holds the id itself.
    store.dispatch(takePendingSftpHost());
    const host = hostByIdSelector(store.getState(), pendingHostId);
    if (host) void manager.right.changeHost(host);
  }, [manager, store, pendingHostId]);
  return manager;
}

/** Files may have changed while the user was in another program. A hidden screen catches up when it is shown. */
function useRefreshOnFocus(manager: FileManager, onScreen: boolean): void {
  // A ref rather than state, because marking the files as stale need not render anything. Three
  // focus events on a hidden screen leave one mark, and so lead to one refresh when it is shown.
  const isStale = useRef(false);
  const catchUp = () => {
    if (!onScreen || !isStale.current) return;
    isStale.current = false;
    manager.refreshQuietly();
  };
  const onFocus = () => {
    isStale.current = true;
    catchUp();
  };
  useWindowEventListener(onFocus, [onScreen], "focus");
  // Runs when `onScreen` changes. On the first mount nothing is stale yet, so it does not refresh.
  useEffect(catchUp, [onScreen]);
}
