import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateTerminalTabId, isTerminalTab } from "#shared/state/tab-record.ts";
import { moveTerminalToNewTab, removeTab, updateTab } from "#shared/state/tabs.ts";
import { generateWorkspaceTerminalId, removeWorkspaceTerminalId } from "#shared/state/terminals.ts";
import {
  getTerminal,
  selectTabByTerminalId,
  selectTabs,
  selectWorkspaceById,
  selectWorkspaceByTerminalId,
  selectWorkspaceTabByWorkspaceId,
} from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { removeWorkspace, removeWorkspaceTerminal } from "#shared/state/workspaces.ts";
import { awaitRelay, putAccepted } from "../base/workflows/put-accepted.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";

/** What these workflows need of the window's live objects. */
export type TerminalObjects = Pick<WindowSingletons, "controllerMap">;

/** The terminal's connection, and the copy that its running session holds. */
function connectionsOf({ controllerMap }: TerminalObjects, terminalId: string) {
  const controller = controllerMap.get(terminalId);
  const connections = [controller?.connection, controller?.mediator.currentConnection];
  return connections.filter((connection) => connection !== undefined);
}

/** Makes the terminal a member of the workspace, also for templates that are saved from it. */
export function* joinWorkspace(
  singletons: TerminalObjects,
  terminalId: string,
  { templateId }: Pick<Workspace, "templateId">,
): Workflow {
  for (const connection of connectionsOf(singletons, terminalId)) {
    connection.setAsWorkspaceConnection(templateId ?? null);
  }
  yield* put(generateWorkspaceTerminalId(terminalId));
}

export function* leaveWorkspaceMode(singletons: TerminalObjects, terminalId: string): Workflow {
  for (const connection of connectionsOf(singletons, terminalId)) connection.setAsNotWorkspaceConnection();
  yield* put(removeWorkspaceTerminalId(terminalId));
}

/**
 * Takes a terminal out of its tab or workspace. Its session continues, but it is not shown until it is placed
 * again.
 */
export function* detachTerminal(singletons: TerminalObjects, terminalId: string): Workflow {
  const state: RootState = yield* select();
  const workspace = selectWorkspaceByTerminalId(state, terminalId);
  if (workspace) {
    yield* putAccepted(removeWorkspaceTerminal({ workspaceId: workspace.id, terminalId }));
    yield* tidyWorkspace(singletons, workspace);
    return;
  }
  const tab = selectTabByTerminalId(state, terminalId);
  if (isTerminalTab(tab)) yield* putAccepted(removeTab(tab.id));
}

/**
 * After a terminal has left: an empty workspace closes its tab, and a single remaining terminal needs no workspace.
 */
export function* tidyWorkspace(singletons: TerminalObjects, { id }: Pick<Workspace, "id">): Workflow {
  const state: RootState = yield* select();
  const workspace = selectWorkspaceById(state, id);
  if (workspace) {
    if (workspace.orderedTerminalIds.length === 1) {
      yield* transformWorkspaceTabIntoTerminalTab(workspace, singletons);
    }
    return;
  }
  const tab = selectWorkspaceTabByWorkspaceId(state, id);
  if (tab) yield* putAccepted(removeTab(tab.id));
}

function* transformWorkspaceTabIntoTerminalTab(workspace: Workspace, singletons: TerminalObjects): Workflow {
  const state: RootState = yield* select();
  const tab = selectWorkspaceTabByWorkspaceId(state, workspace.id);
  if (!tab) {
    logger.info(`Workspace tab "${workspace.title}" was not found`);
    return;
  }
  const [terminalId, ...others] = workspace.orderedTerminalIds;
  if (!terminalId || others.length > 0) {
    logger.info(
      `Cannot transform workspace tab "${tab.title}" into terminal tab when there are multiple terminals`,
    );
    return;
  }
  const terminal = getTerminal(state, terminalId);
  if (!terminal) return;
  const { workspaceId, ...fields } = tab;
  yield* put(
    updateTab({
      tab: {
        ...fields,
        title: terminal.title,
        tabType: "terminalTab",
        terminalId,
        showSplitViewHint: false,
      },
    }),
  );
  yield* leaveWorkspaceMode(singletons, terminalId);
  yield* putAccepted(removeWorkspace({ workspaceId }));
}

/** After terminals have joined: some may have been closed while they were being moved. */
export function* removeClosedTerminals(singletons: TerminalObjects, workspaceId: string): Workflow {
  const state: RootState = yield* select();
  const closedIds = selectWorkspaceById(state, workspaceId)?.orderedTerminalIds.filter(
    (id) => !getTerminal(state, id),
  );
  if (!closedIds?.length) return;
  yield* putAccepted(...closedIds.map((terminalId) => removeWorkspaceTerminal({ workspaceId, terminalId })));
  yield* tidyWorkspace(singletons, { id: workspaceId });
}

/**
 * A tab may be closed just as a terminal is being moved into it. Closing a tab also ends its terminals; any that
 * are left get their own tabs.
 */
export function* rescueTerminals(singletons: TerminalObjects, workspaceId: string): Workflow {
  const findLostWorkspace = (state: RootState) =>
    selectWorkspaceTabByWorkspaceId(state, workspaceId) ? undefined : selectWorkspaceById(state, workspaceId);
  if (!(yield* select(findLostWorkspace))) return;
  // The terminals are removed after the tab, so wait for both.
  yield* awaitRelay();
  yield* awaitRelay();
  const workspace = yield* select(findLostWorkspace);
  if (!workspace) return;
  yield* putAccepted(removeWorkspace({ workspaceId }));
  for (const terminalId of workspace.orderedTerminalIds) yield* giveTabIfLost(singletons, terminalId);
}

/** A terminal whose destination was closed while it was being moved gets its own tab. */
export function* giveTabIfLost(singletons: TerminalObjects, terminalId: string): Workflow {
  const state: RootState = yield* select();
  const terminal = getTerminal(state, terminalId);
  if (!terminal || selectTabByTerminalId(state, terminalId)) return;
  yield* leaveWorkspaceMode(singletons, terminalId);
  const newTabIndex = selectTabs(state, terminal.windowId).length;
  yield* putAccepted(moveTerminalToNewTab({ terminalId, newTabId: generateTerminalTabId(), newTabIndex }));
}
