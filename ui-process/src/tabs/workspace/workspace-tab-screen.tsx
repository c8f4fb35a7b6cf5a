import { useEffect } from "react";
import { shallowEqual, useDispatch, useSelector, useStore } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { WorkspaceTab } from "#shared/state/tab-record.ts";
import { markTerminalsAsRead } from "#shared/state/terminals.ts";
import {
  getTerminal,
  isTerminalOnScreenSelector,
  selectWorkspaceByTab,
} from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { setLastActiveTerminalId } from "#shared/state/workspaces.ts";
import { WorkspaceProvider } from "../../workspaces/workspace-context.tsx";
import { selectUsedTerminalId } from "../theme-colors-state.ts";
import { useActivationOnScreen } from "../use-activation-on-screen.ts";
import { WorkspaceFocusView } from "./focus-view/workspace-focus-view.tsx";
import { WorkspaceSplitView } from "./split-view/workspace-split-view.tsx";
import { useWorkspaceControls, type WorkspaceControls } from "./use-workspace-controls.ts";

export interface WorkspaceViewProps {
  tabId: string;
  workspace: Workspace;
  onScreen: boolean;
  controls: WorkspaceControls;
}

/** A tab with several terminals: all of them side by side, or one beside their list. */
export function WorkspaceTabScreen({ tab, onScreen }: { tab: WorkspaceTab; onScreen: boolean }) {
  const workspace = useSelector((state: RootState) => selectWorkspaceByTab(state, tab));
  return workspace && <WorkspaceView tabId={tab.id} workspace={workspace} onScreen={onScreen} />;
}

function WorkspaceView(props: Omit<WorkspaceViewProps, "controls">) {
  const { tabId, workspace, onScreen } = props;
  const controls = useWorkspaceControls(tabId, workspace, onScreen);
  useActiveTerminal(workspace, onScreen);
  useUnreadOutput(workspace, onScreen);
  const View = workspace.viewMode === "focusView" ? WorkspaceFocusView : WorkspaceSplitView;
  return (
    <WorkspaceProvider workspace={workspace}>
      <View {...props} controls={controls} />
    </WorkspaceProvider>
  );
}

/** Remembers the terminal that was used last, and makes it the active one again when the tab comes back. */
function useActiveTerminal(workspace: Workspace, onScreen: boolean): void {
  const dispatch = useDispatch();
  const usedId = useSelector((state: RootState) => selectUsedTerminalId(state, workspace));
  const workspaceId = workspace.id;
  useEffect(() => {
    if (usedId) dispatch(setLastActiveTerminalId({ workspaceId, terminalId: usedId }));
  }, [workspaceId, usedId, dispatch]);
  useActivationOnScreen(usedId, onScreen);
}

/** Clears the marks of new output from the terminals that are seen. */
function useUnreadOutput({ orderedTerminalIds: ids }: Workspace, onScreen: boolean): void {
  const store = useStore<RootState>();
  const seenIds = useSelector(
    (state: RootState) =>
      ids.filter(
        (id) => onScreen && getTerminal(state, id)?.hasUnreadOutput && isTerminalOnScreenSelector(state, id),
      ),
    shallowEqual,
  );
  useEffect(() => {
    if (seenIds.length > 0) store.dispatch(markTerminalsAsRead({ terminalIds: seenIds }));
  }, [seenIds, store]);
}
