import { useEffect, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, selectCurrentConnectionFlow } from "#shared/state/terminals-selectors.ts";
import { MAX_SPLIT_VIEW_TERMINALS_COUNT } from "#shared/state/workspace-record.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import type { Direction } from "#shared/workspaces/node-rects.ts";
import { defineStyles } from "../../../kit/define-styles.ts";
import type { ConnectionController } from "../../../sessions/connection-controller.ts";
import { TerminalConnectionFlow } from "../../../sessions/terminal-connection-flow.tsx";
import { WithSidePanel } from "../../../side-panel/with-side-panel.tsx";
import { FocusViewSplitOverlay } from "../../drag/split-drop-areas.tsx";
import { TerminalSurface } from "../../terminal-surface.tsx";
import { selectUsedTerminalId } from "../../theme-colors-state.ts";
import { onMoveWorkspaceFocus } from "../arrow-shortcuts.ts";
import { useControllers } from "../use-controllers.ts";
import type { WorkspaceViewProps } from "../workspace-tab-screen.tsx";
import { FocusViewTerminalList } from "./focus-view-terminal-list.tsx";

const useStyles = defineStyles()({
  view: { display: "flex", height: "100%" },
  terminal: { position: "relative", flex: 1, minWidth: 0, overflow: "hidden" },
});

/** One terminal of a workspace, beside the list of all of them. */
export function WorkspaceFocusView(props: WorkspaceViewProps) {
  const { tabId, workspace, onScreen } = props;
  const { classes } = useStyles();
  const ids = workspace.orderedTerminalIds;
  const shownId = useSelector((state: RootState) => selectUsedTerminalId(state, workspace));
  const scheme = useSelector((state: RootState) =>
    shownId ? getTerminal(state, shownId)?.colorScheme : undefined,
  );
  const controller = useControllers(ids).get(shownId ?? "");
  const move = useFocusViewNavigation(ids, shownId);
  return (
    <div className={classes.view} onKeyDownCapture={onMoveWorkspaceFocus(move)}>
      {onScreen && <FocusViewTerminalList {...props} activeTerminalId={shownId} />}
      <div className={classes.terminal} style={{ background: scheme?.backgroundColor }}>
        {onScreen && controller && scheme && (
          <WorkspaceTerminalView
            key={shownId}
            controller={controller}
            scheme={scheme}
            tabId={tabId}
            workspace={workspace}
          />
        )}
      </div>
    </div>
  );
}

/** Steps through the list, at most once in a frame, and stops at its ends. */
function useFocusViewNavigation(ids: readonly string[], activeId: string | undefined) {
  const dispatch = useDispatch();
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);
  return (direction: Direction) => {
    const step = direction === "upper" || direction === "left" ? -1 : 1;
    const targetId = activeId && ids[ids.indexOf(activeId) + step];
    if (!targetId) return;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => dispatch(activateTerminal(targetId)));
  };
}

interface WorkspaceTerminalViewProps extends Pick<WorkspaceViewProps, "tabId" | "workspace"> {
  controller: ConnectionController;
  scheme: ColorSchemeRecord;
}

function WorkspaceTerminalView({ controller, scheme, tabId, workspace }: WorkspaceTerminalViewProps) {
  const dispatch = useDispatch();
  const { connection, mediator } = controller;
  const { id } = mediator;
  const isConnecting = useSelector(
    (state: RootState) => selectCurrentConnectionFlow(state, id)?.isConnected === false,
  );
  const isConnected = useSelector(
    (state: RootState) => getTerminal(state, id)?.connectionProcess === "succeeded",
  );
  const hasRoom = workspace.orderedTerminalIds.length < MAX_SPLIT_VIEW_TERMINALS_COUNT;
  return (
    <>
      <WithSidePanel mediator={mediator} tabId={tabId} scheme={scheme} onScreen isCovered={isConnecting}>
        <TerminalSurface
          mediator={mediator}
          connection={connection}
          scheme={scheme}
          onScreen
          isCovered={isConnecting}
          terminalIsActive={isConnected}
        />
      </WithSidePanel>
      <TerminalConnectionFlow connectionController={controller} onClose={() => dispatch(closeTerminal(id))} />
      {hasRoom && !isConnecting && <FocusViewSplitOverlay tabId={tabId} workspace={workspace} />}
    </>
  );
}
