import { useEffect, useMemo } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { stopSplitViewBroadcast, toggleSplitViewBroadcastMode } from "#shared/state/tabs.ts";
import { getTerminal, selectIsBroadcastOn } from "#shared/state/terminals-selectors.ts";
import { hideBroadcastPrompt } from "#shared/state/ui.ts";
import { MAX_SPLIT_VIEW_TERMINALS_COUNT, type Workspace } from "#shared/state/workspace-record.ts";
import { changeWorkspaceViewMode } from "#shared/state/workspaces.ts";
import { useShortcutCallbacks } from "../../base/shortcuts/use-shortcut-callbacks.ts";
import { useSaveWorkspaceChanges } from "../../workspaces/use-save-workspace-changes.ts";
import { focusActiveTerminal } from "../tab-actions.ts";

/** What the buttons of a workspace's views do, and its shortcuts. */
export interface WorkspaceControls {
  isBroadcastOn: boolean;
  /** None while broadcast is not offered. */
  toggleBroadcast: ((activatedBy?: "Button" | "Shortcut") => void) | undefined;
  /** None while the split view could not show all terminals. */
  toggleViewMode: (() => void) | undefined;
}

export function useWorkspaceControls(
  tabId: string,
  workspace: Workspace,
  onScreen: boolean,
): WorkspaceControls {
  const dispatch = useDispatch();
  const { id: workspaceId, viewMode, orderedTerminalIds, templateId } = workspace;
  const isBroadcastOn = useSelector((state: RootState) => selectIsBroadcastOn(state, tabId));
  const canBroadcast = useSelector((state: RootState) => selectCanBroadcast(state, workspace));
  const isSplitView = viewMode === "splitView";
  const canChangeView = isSplitView || orderedTerminalIds.length <= MAX_SPLIT_VIEW_TERMINALS_COUNT;

  useEffect(() => {
    if (isBroadcastOn && !canBroadcast) dispatch(stopSplitViewBroadcast(tabId));
  }, [isBroadcastOn, canBroadcast, tabId, dispatch]);

  const controls = useMemo((): WorkspaceControls => {
    const toggleBroadcast = (broadcastActivatedBy = "Button") => {
      dispatch(
        analytics("broadcastInputToggled", {
          broadcastEnabled: toYesOrNo(isBroadcastOn),
          broadcastActivatedBy,
          broadcastButtonLocation: isSplitView ? "Workspace Split View" : "Workspace Focus View",
          workspaceTemplateID: templateId?.toString(),
        }),
      );
      dispatch(toggleSplitViewBroadcastMode(tabId));
      dispatch(hideBroadcastPrompt());
      dispatch(focusActiveTerminal());
    };
    const toggleViewMode = () =>
      void dispatch(
        changeWorkspaceViewMode({ workspaceId, viewMode: isSplitView ? "focusView" : "splitView" }),
      );
    return {
      isBroadcastOn,
      toggleBroadcast: canBroadcast ? toggleBroadcast : undefined,
      toggleViewMode: canChangeView ? toggleViewMode : undefined,
    };
  }, [dispatch, tabId, workspaceId, templateId, isSplitView, isBroadcastOn, canBroadcast, canChangeView]);

  const { saveChanges } = useSaveWorkspaceChanges(workspace, tabId);
  useShortcutCallbacks(
    onScreen
      ? {
          toggleWorkspaceViewMode: () => controls.toggleViewMode?.(),
          toggleSplitViewBroadcastMode: () => controls.toggleBroadcast?.("Shortcut"),
          saveWorkspaceTemplate: saveChanges,
        }
      : {},
  );
  return controls;
}

/** Typed input must not reach somebody else's session, and a replay takes none. */
function selectCanBroadcast(state: RootState, { orderedTerminalIds: ids }: Workspace): boolean {
  const protocols = ids.map((id) => getTerminal(state, id)?.connectionProtocol);
  return ids.length > 1 && !protocols.includes("stream") && !protocols.includes("session-log");
}
