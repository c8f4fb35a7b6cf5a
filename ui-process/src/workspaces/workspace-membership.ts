import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateTerminalTabId, isTerminalTab } from "#shared/state/tab-record.ts";
import {
  closeConnectionFlow,
  generateWorkspaceTerminalId,
  moveTerminalToNewTab,
  removeTab,
  removeWorkspaceTerminalId,
  updateTab,
} from "#shared/state/terminals.ts";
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
export type TerminalObjects = Pick<WindowSingletons, "controllerMap" | "connectionMap" | "mediatorPool">;

/** The objects of a terminal carry its connection, each in its own copy. */
function connectionsOf({ controllerMap, connectionMap, mediatorPool }: TerminalObjects, terminalId: string) {
  const connections = [
    connectionMap.get(terminalId),
    controllerMap.get(terminalId)?.connection,
    mediatorPool.find(terminalId)?.currentConnection,
  ];
  return connections.filter((connection) => connection !== undefined);
}

/** The terminal counts as one of the workspace from now on, also in a template that is saved of it. */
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
  // A tab of its own connects the terminal anew, and asks by itself.
  const terminal = yield* select(getTerminal, terminalId);
  if (terminal?.connectionFlow) yield* put(closeConnectionFlow(terminalId));
}

/** Takes a terminal out of its tab or workspace. Its session goes on, but nothing shows it until it is placed anew. */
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

/** After a terminal has left: an empty workspace takes its tab along, a lone terminal needs no workspace. */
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

export function* transformWorkspaceTabIntoTerminalTab(
  workspace: Workspace,
  singletons: TerminalObjects,
): Workflow {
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
  // Its connection flow is that of a workspace.
  if (terminal?.connectionProcess !== "succeeded") return;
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

/** After terminals have come: some may have been closed while they were on their way. */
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
 * A tab may be closed just when a terminal is on its way there. Whoever closes a tab ends its terminals, too; those
 * that are left get tabs of their own.
 */
export function* rescueTerminals(singletons: TerminalObjects, workspaceId: string): Workflow {
  const findLostWorkspace = (state: RootState) =>
    selectWorkspaceTabByWorkspaceId(state, workspaceId) ? undefined : selectWorkspaceById(state, workspaceId);
  if (!(yield* select(findLostWorkspace))) return;
  // The terminals go after the tab has gone.
  yield* awaitRelay();
  yield* awaitRelay();
  const workspace = yield* select(findLostWorkspace);
  if (!workspace) return;
  yield* putAccepted(removeWorkspace({ workspaceId }));
  for (const terminalId of workspace.orderedTerminalIds) yield* giveTabIfLost(singletons, terminalId);
}

/** A terminal whose new place went away while it was on its way there gets a tab of its own. */
export function* giveTabIfLost(singletons: TerminalObjects, terminalId: string): Workflow {
  const state: RootState = yield* select();
  const terminal = getTerminal(state, terminalId);
  if (!terminal || selectTabByTerminalId(state, terminalId)) return;
  yield* leaveWorkspaceMode(singletons, terminalId);
  const newTabIndex = selectTabs(state, terminal.windowId).length;
  yield* putAccepted(moveTerminalToNewTab({ terminalId, newTabId: generateTerminalTabId(), newTabIndex }));
}
