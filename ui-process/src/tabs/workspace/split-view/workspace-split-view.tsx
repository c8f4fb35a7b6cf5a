import { Fragment, type ReactElement, useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { hiddenTabsInSplitView } from "#shared/state/sidepanel.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { MAX_SPLIT_VIEW_TERMINALS_COUNT } from "#shared/state/workspace-record.ts";
import { minimizeSplitViewConnectionFlow, resizeSplitView } from "#shared/state/workspaces.ts";
import { FlowPanel } from "../../../connection-flow/flow-panel.tsx";
import { IconButton } from "../../../kit/buttons/icon-button.tsx";
import { themeColors, useThemeColors } from "../../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../../kit/define-styles.ts";
import { Tooltip } from "../../../kit/popups/tooltip.tsx";
import type { ConnectionController } from "../../../sessions/connection-controller.ts";
import { WithSidePanel } from "../../../side-panel/with-side-panel.tsx";
import { SplitDropAreas } from "../../drag/split-drop-areas.tsx";
import { useDraggedItem } from "../../drag/tab-drag-drop-context.tsx";
import { MinimizeFlowIcon } from "../../tab-icons.ts";
import { useControllers } from "../../use-controllers.ts";
import { onMoveWorkspaceFocus } from "../arrow-shortcuts.ts";
import type { WorkspaceViewProps } from "../workspace-tab-screen.tsx";
import { SplitPanes } from "./split-panes.tsx";
import type { SplitLayout } from "./split-panes-machine.ts";
import { TerminalTile } from "./terminal-tile.tsx";
import { getSizesWithout, useHiddenDraggedPane } from "./use-hidden-dragged-pane.ts";
import { useSplitViewFocus } from "./use-split-view-focus.ts";

const MIN_PANE_SIZE = 100;
const PANE_GAP = 10;

const useStyles = defineStyles()({
  view: { position: "relative", height: "100%", background: themeColors.backgroundColor },
  panes: { position: "absolute", inset: `0 ${PANE_GAP}px ${PANE_GAP}px`, isolation: "isolate" },
  flow: { position: "absolute", inset: 0, background: "var(--cf-main-background)", outline: "none" },
  minimize: { position: "absolute", top: 10, right: 15, zIndex: 2 },
});

/** All terminals of a workspace at once, each in its pane. */
export function WorkspaceSplitView({ tabId, workspace, onScreen, controls }: WorkspaceViewProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const { id: workspaceId, orderedTerminalIds: ids, maximizedTerminalId } = workspace;
  const tree = new SplitViewLayoutTree(workspace.layout);
  const scheme = useSelector((state: RootState) => getTerminal(state, tree.getFirstLeafId())?.colorScheme);
  const { terminalColors } = useThemeColors(scheme);
  const controllers = useControllers(ids);
  const { focusedId, focus, focusNeighbour } = useSplitViewFocus(workspace, controllers);
  const hiddenId = useHiddenDraggedPane(ids, focus);
  const isPaneDragged = useDraggedItem()?.group === "pane";
  const takesDrops = onScreen && (isPaneDragged || ids.length < MAX_SPLIT_VIEW_TERMINALS_COUNT);
  const maximized = maximizedTerminalId === undefined ? undefined : controllers.get(maximizedTerminalId);

  const panes = tree.mapDepthFirst<ReactElement>({
    onLeaf: ({ id }) => (
      <Fragment key={id}>
        <TerminalTile
          terminalId={id}
          controller={controllers.get(id)}
          workspaceId={workspaceId}
          controls={controls}
          onScreen={onScreen && id !== hiddenId}
          isFocused={id === focusedId}
          isCovered={maximized !== undefined}
          onFocusRequest={focus}
        />
        <SplitDropAreas
          tabId={tabId}
          terminalId={id}
          minSplitSize={MIN_PANE_SIZE}
          disabled={!takesDrops || maximized !== undefined}
        />
      </Fragment>
    ),
    onSplit: (node, drawChild) => (
      <SplitPanes
        key={node.id}
        layout={node.layout as SplitLayout}
        sizes={getSizesWithout(node, hiddenId)}
        gap={PANE_GAP}
        gutterColor={themeColors.foregroundColor}
        preferredMinSize={MIN_PANE_SIZE}
        onResize={(sizes) => dispatch(resizeSplitView({ workspaceId, nodeId: node.id, sizes }))}
      >
        {node.children.map((child) => drawChild(child))}
      </SplitPanes>
    ),
  });

  return (
    <div className={cx(terminalColors, classes.view)}>
      <WithSidePanel
        mediator={controllers.get(focusedId ?? "")?.mediator}
        tabId={tabId}
        scheme={scheme}
        onScreen={onScreen}
        isCovered={maximized !== undefined}
        hideTabs={hiddenTabsInSplitView}
      >
        {/* Inert under a question: no terminal can take the keyboard from it, whatever asks for the focus. */}
        <div
          className={classes.panes}
          inert={maximized !== undefined}
          onKeyDownCapture={onMoveWorkspaceFocus(focusNeighbour)}
        >
          {panes}
        </div>
      </WithSidePanel>
      {maximized && <MaximizedFlow controller={maximized} workspaceId={workspaceId} onScreen={onScreen} />}
    </div>
  );
}

interface MaximizedFlowProps {
  controller: ConnectionController;
  workspaceId: string;
  onScreen: boolean;
}

/** The connection flow of one pane, over all of them, until it has connected. */
function MaximizedFlow({ controller, workspaceId, onScreen }: MaximizedFlowProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { id } = controller.mediator;
  const minimize = () => void dispatch(minimizeSplitViewConnectionFlow({ workspaceId }));
  const isConnected = useSelector(
    (state: RootState) => getTerminal(state, id)?.connectionProcess === "succeeded",
  );
  useEffect(() => {
    if (isConnected) minimize();
  }, [isConnected]);
  return (
    <div className={classes.flow}>
      <FlowPanel
        attempt={controller.attempt}
        isTabActive={onScreen && !isConnected}
        onClose={() => dispatch(closeTerminal(id))}
      >
        <Tooltip title="Minimize" placement="left" disableInteractive>
          <IconButton aria-label="Minimize" size="medium" className={classes.minimize} onClick={minimize}>
            <MinimizeFlowIcon />
          </IconButton>
        </Tooltip>
      </FlowPanel>
    </div>
  );
}
