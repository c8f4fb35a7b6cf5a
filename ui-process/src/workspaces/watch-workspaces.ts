/*
 * Carries out the actions that open, split or take apart workspaces, and cleans up after terminals
 * and tabs that go away. Changes requested by the user pass through a queue and are handled one by
 * one, while the cleaning runs beside it as soon as something is removed. Removals follow from
 * each other: a removed terminal is taken out of its workspace, and that second removal leads to
 * the tidying of a workspace that has become empty. All of it concerns workspaces of this window
 * when tabs and terminals are removed.
 */
import type { Channel } from "redux-saga";
import { actionChannel, call, select, take, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab } from "#shared/state/tab-record.ts";
import { removeTab } from "#shared/state/tabs.ts";
import { removeTerminal } from "#shared/state/terminals.ts";
import {
  selectTabs,
  selectWorkspaceById,
  selectWorkspaceByTerminalId,
  selectWorkspaceTabByWorkspaceId,
} from "#shared/state/terminals-selectors.ts";
import { removeWorkspaceTerminal } from "#shared/state/workspaces.ts";
import { windowId } from "../base/window/window-identity.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { openWorkspaceConnectionImpl, openWorkspaceTabWithTerminalsImpl } from "./open-workspace.ts";
import { openWorkspaceTemplateImpl } from "./open-workspace-template.ts";
import { moveWorkspaceTerminalToNewTabImpl, splitTerminalImpl } from "./split-terminal.ts";
import {
  moveWorkspaceTerminalToNewTab,
  openWorkspaceConnection,
  openWorkspaceTabWithTerminals,
  openWorkspaceTemplate,
  splitTerminal,
} from "./workspace-actions.ts";
import { rescueTerminals, type TerminalObjects, tidyWorkspace } from "./workspace-membership.ts";

type Singletons = TerminalObjects & Pick<WindowSingletons, "dispatch">;

/** Opens, extends and dissolves the workspaces of this window. */
export function* watchWorkspaces(singletons: Singletons): Workflow {
  // Removing a terminal leads to the removal of its place in the workspace, which comes through
  // here a second time and takes the other branch.
  yield* takeEvery([removeTerminal.type, removeWorkspaceTerminal.type], tidyAfterClosing, singletons);
  yield* takeEvery(closeTerminal, ({ payload }) => tidyAfterClosedPane(singletons, payload));
  // Looks through all workspaces of this window, not only the one that the removed tab may have
  // shown.
  yield* takeEvery(removeTab, function* (): Workflow {
    const state: RootState = yield* select();
    for (const workspace of Object.values(state.workspaces.all)) {
      if (workspace.windowId === windowId()) yield* rescueTerminals(singletons, workspace.id);
    }
  });

  // Handled one at a time, since each reads the state that the previous one has left.
  const changes = [
    openWorkspaceTemplate,
    openWorkspaceTabWithTerminals,
    openWorkspaceConnection,
    splitTerminal,
    moveWorkspaceTerminalToNewTab,
  ].map(({ type }) => type as string);
  const channel: Channel<Action> = yield* actionChannel(changes);
  while (true) {
    const action = yield* take(channel);
    // Inside the loop, so a failed action is logged and the next one is still handled. An error
    // that left the loop would end this workflow and cancel the watchers started above with it.
    try {
      yield* call(changeWorkspaces, singletons, action);
    } catch (error) {
      logger.exception(`${action.type} has failed`, error);
    }
  }
}

/**
 * The action types differ, so exactly one branch runs for a queued action. It is finished before
 * the caller takes the next.
 */
function* changeWorkspaces(singletons: Singletons, action: Action): Workflow {
  if (openWorkspaceTemplate.match(action)) yield* openWorkspaceTemplateImpl(singletons, action.payload);
  if (openWorkspaceTabWithTerminals.match(action)) yield* openWorkspaceTabWithTerminalsImpl(action.payload);
  if (openWorkspaceConnection.match(action)) yield* openWorkspaceConnectionImpl(action.payload);
  if (splitTerminal.match(action)) yield* splitTerminalImpl(singletons, action.payload);
  if (moveWorkspaceTerminalToNewTab.match(action)) {
    yield* moveWorkspaceTerminalToNewTabImpl(singletons, action.payload);
  }
}

/** However a terminal was closed, no empty tab or pane remains. */
function* tidyAfterClosing(singletons: TerminalObjects, action: Action): Workflow {
  if (removeWorkspaceTerminal.match(action)) {
    const { workspaceId } = action.payload;
    const state: RootState = yield* select();
    // The reducers have run before this workflow sees the action, so a workspace that lost its
    // last terminal is already missing from the state. That is why only its id can be passed on.
    const isEmpty = !state.workspaces.all[workspaceId];
    if (isEmpty) yield* tidyWorkspace(singletons, { id: workspaceId });
    return;
  }
  // The other action that leads here is the removal of a terminal, whose payload is the terminal's
  // id.
  const terminalId = action.payload as string;
  const state: RootState = yield* select();
  const tab = selectTabs(state, windowId())
    .filter(isTerminalTab)
    .find((each) => each.terminalId === terminalId);
  // A terminal with a tab of its own takes the tab with it.
  if (tab) yield* putAccepted(removeTab(tab.id));
  const workspace = selectWorkspaceByTerminalId(state, terminalId);
  // The workspace can still list a terminal whose own record is gone, so it is found by the id and
  // told to drop it.
  if (workspace?.windowId === windowId()) {
    yield* putAccepted(removeWorkspaceTerminal({ workspaceId: workspace.id, terminalId }));
  }
}

/** The last terminal that is left when the others were closed needs no workspace. */
function* tidyAfterClosedPane(singletons: TerminalObjects, terminalId: string): Workflow {
  // Looked up before the terminal goes, since afterwards the workspace no longer lists it and
  // could not be found this way.
  const workspace = yield* select(selectWorkspaceByTerminalId, terminalId);
  if (!workspace) return;
  // The close action only announces the end. Tidying has to wait until this very terminal has been
  // removed; the removal of another one does not count.
  yield* take((action: Action) => removeTerminal.match(action) && action.payload === terminalId);
  const state: RootState = yield* select();
  // When the whole tab is being closed, it has gone by now.
  if (selectWorkspaceTabByWorkspaceId(state, workspace.id) && selectWorkspaceById(state, workspace.id)) {
    yield* tidyWorkspace(singletons, workspace);
  }
}
