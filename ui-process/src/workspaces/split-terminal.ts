import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import { currentPathSelector, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab, type TabWithTerminal } from "#shared/state/tab-record.ts";
import { moveTerminalToNewTab, updateTab } from "#shared/state/tabs.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import {
  getTerminal,
  selectTabByTerminalId,
  selectWorkspaceById,
  selectWorkspaceByTab,
} from "#shared/state/terminals-selectors.ts";
import { makeWorkspace, type Workspace } from "#shared/state/workspace-record.ts";
import { addTerminalToWorkspace, addWorkspace, removeWorkspaceTerminal } from "#shared/state/workspaces.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import {
  type moveWorkspaceTerminalToNewTab,
  type splitTerminal,
  workspaceFromSplitViewIsCreated,
} from "./workspace-actions.ts";
import {
  detachTerminal,
  giveTabIfLost,
  joinWorkspace,
  leaveWorkspaceMode,
  removeClosedTerminals,
  rescueTerminals,
  type TerminalObjects,
  tidyWorkspace,
} from "./workspace-membership.ts";

type Split = Parameters<typeof splitTerminal>[0];

/**
 * The payload has the two terminals' places from when the drag began. They may have moved since, so the state
 * decides.
 */
export function* splitTerminalImpl(singletons: TerminalObjects, split: Split): Workflow {
  const { terminalId, targetTerminalId } = split;
  const state: RootState = yield* select();
  if (!getTerminal(state, terminalId) || terminalId === targetTerminalId) return;
  const targetTab = selectTabByTerminalId(state, targetTerminalId);
  if (!targetTab) {
    logger.info("Split terminal: Target tab was not found");
    return;
  }
  if (selectTabByTerminalId(state, terminalId)?.id === targetTab.id) {
    logger.info("Split terminal: Terminal is already in the target workspace");
    return;
  }

  yield* detachTerminal(singletons, terminalId);
  const workspace = yield* select(selectWorkspaceByTab, targetTab);
  if (workspace) yield* addTerminalToExistingWorkspace(singletons, split, workspace);
  else yield* createWorkspaceFromSplit(singletons, split, targetTab);
  yield* giveTabIfLost(singletons, terminalId);

  const tab = yield* select(selectTabByTerminalId, terminalId);
  if (!tab) return;
  const path = yield* select(currentPathSelector);
  if (path !== tab.id) yield* put(openTab(tab.id));
  yield* put(activateTerminal(terminalId));
}

function* createWorkspaceFromSplit(
  singletons: TerminalObjects,
  { terminalId, targetTerminalId, layout, position, windowId }: Split,
  targetTab: TabWithTerminal,
): Workflow {
  // The target may have been closed while the terminal left its old place.
  const state: RootState = yield* select();
  const tab = selectTabByTerminalId(state, targetTerminalId);
  if (tab?.id !== targetTab.id || !isTerminalTab(tab)) return;

  const workspace = makeWorkspace({
    windowId,
    orderedTerminalIds: [terminalId, targetTerminalId],
    layout: SplitViewLayoutTree.buildBalancedTree([targetTerminalId]).split(targetTerminalId, terminalId, {
      layout,
      position,
    }),
  });
  yield* joinWorkspace(singletons, terminalId, workspace);
  yield* joinWorkspace(singletons, targetTerminalId, workspace);
  const { terminalId: _, showSplitViewHint: __, ...fields } = tab;
  yield* putAccepted(
    addWorkspace({ workspace, workspaceOrigin: "Existing Connections" }),
    // The workspace comes on screen with the terminal that has just been moved.
    activateTerminal(terminalId),
    updateTab({
      tab: { ...fields, title: workspace.title, tabType: "workspaceTab", workspaceId: workspace.id },
    }),
  );
  yield* rescueTerminals(singletons, workspace.id);
  yield* removeClosedTerminals(singletons, workspace.id);
  yield* put(workspaceFromSplitViewIsCreated({ workspace }));
}

function* addTerminalToExistingWorkspace(
  singletons: TerminalObjects,
  { terminalId, targetTerminalId, layout, position, workspaceTabOrderTargetIndex }: Split,
  { id: workspaceId, templateId }: Workspace,
): Workflow {
  yield* joinWorkspace(singletons, terminalId, { templateId });
  yield* putAccepted(
    addTerminalToWorkspace({
      sourceTerminalId: terminalId,
      targetTerminalId,
      layout,
      position,
      workspaceId,
      workspaceTabOrderTargetIndex,
    }),
  );
  yield* removeClosedTerminals(singletons, workspaceId);
}

export function* moveWorkspaceTerminalToNewTabImpl(
  singletons: TerminalObjects,
  { workspaceId, ...move }: Parameters<typeof moveWorkspaceTerminalToNewTab>[0],
): Workflow {
  const { terminalId } = move;
  const workspace = yield* select(selectWorkspaceById, workspaceId);
  const isAlone = workspace?.orderedTerminalIds.length === 1;
  if (!workspace?.orderedTerminalIds.includes(terminalId) || isAlone) return;

  yield* leaveWorkspaceMode(singletons, terminalId);
  yield* putAccepted(moveTerminalToNewTab(move), removeWorkspaceTerminal({ workspaceId, terminalId }));
  yield* tidyWorkspace(singletons, workspace);
}
