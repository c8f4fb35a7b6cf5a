import { useEffect, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Direction } from "#shared/split-view/node-rects.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { MAX_SPLIT_VIEW_TERMINALS_COUNT } from "#shared/state/workspace-record.ts";
import { defineStyles } from "../../../kit/define-styles.ts";
import { ConnectedTerminal } from "../../connected-terminal.tsx";
import { FocusViewSplitOverlay } from "../../drag/split-drop-areas.tsx";
import { selectUsedTerminalId } from "../../theme-colors-state.ts";
import { useControllers } from "../../use-controllers.ts";
import { onMoveWorkspaceFocus } from "../arrow-shortcuts.ts";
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
  const shown = useSelector((state: RootState) => getTerminal(state, shownId ?? ""));
  const scheme = shown?.colorScheme;
  const isCovered = Boolean(shown?.connectionFlow);
  const hasRoom = ids.length < MAX_SPLIT_VIEW_TERMINALS_COUNT;
  const controller = useControllers(ids).get(shownId ?? "");
  const move = useFocusViewNavigation(ids, shownId);
  return (
    <div className={classes.view} onKeyDownCapture={onMoveWorkspaceFocus(move)}>
      {onScreen && <FocusViewTerminalList {...props} activeTerminalId={shownId} />}
      <div className={classes.terminal} style={{ background: scheme?.backgroundColor }}>
        <ConnectedTerminal
          controller={onScreen ? controller : undefined}
          scheme={scheme}
          tabId={tabId}
          onScreen={onScreen}
          isDimmedWithoutSession
        />
        {onScreen && hasRoom && !isCovered && <FocusViewSplitOverlay tabId={tabId} workspace={workspace} />}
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
