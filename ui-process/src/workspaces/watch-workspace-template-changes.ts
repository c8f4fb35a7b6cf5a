/*
 * Keeps the record of how each workspace of this window differs from its template. Actions that
 * can cause a difference are queued and handled in turn: each is translated into kinds of change,
 * checked against the template, and merged with what was recorded before. Beside that queue,
 * requests to save or delete a template are followed to their answer, which links the workspace to
 * the template or marks it as new again. A finished link goes back into the queue, so that the
 * whole workspace is compared once more.
 */
import { buffers, type Channel } from "redux-saga";
import { actionChannel, put, race, select, take, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { deleteWorkspaceTemplate, saveWorkspaceTemplate } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isWorkspaceTab } from "#shared/state/tab-record.ts";
import {
  markActiveTerminalCommandAsDurational,
  setActiveTerminalCommandExited,
  setTerminalCwd,
  setTerminalStartupContextRestorationState,
} from "#shared/state/terminal-shell.ts";
import { updateTerminal, updateTerminalTitle } from "#shared/state/terminals.ts";
import {
  getTerminal,
  selectTabById,
  selectWorkspaceById,
  selectWorkspaceByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import type {
  TerminalChangeType,
  UnsavedChanges,
  Workspace,
  WorkspaceChange,
  WorkspaceChangeType,
} from "#shared/state/workspace-record.ts";
import {
  addTerminalToWorkspace,
  addWorkspace,
  changeWorkspaceViewMode,
  clearWorkspaceTemplateId,
  removeWorkspaceTerminal,
  renameWorkspace,
  reorderSplitViewPanes,
  resizeSplitView,
  swapWorkspaceTabs,
  unsavedChangesCleared,
  unsavedChangesDetected,
  updateWorkspaceTemplateId,
} from "#shared/state/workspaces.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { windowId } from "../base/window/window-identity.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { tabsInFirstSave } from "./first-saves.ts";
import { keepUnknownContexts } from "./keep-unknown-contexts.ts";
import { saveFailureNotice } from "./save-failure-notice.ts";
import { workspaceTemplateByIdSelector } from "./templates-selectors.ts";
import { WorkspaceChangesResolver } from "./workspace-changes-resolver.ts";

type Singletons = Pick<WindowSingletons, "mediatorPool">;

/**
 * Actions that concern the workspace as a whole, each with the one kind of change that it can
 * cause. An action in neither this table nor the next leads to a full comparison.
 */
const workspaceChanges: Record<string, WorkspaceChangeType> = {
  [addTerminalToWorkspace.type]: "terminals",
  [removeWorkspaceTerminal.type]: "terminals",
  [renameWorkspace.type]: "workspace_label",
  [resizeSplitView.type]: "layout",
  [reorderSplitViewPanes.type]: "layout",
  [swapWorkspaceTabs.type]: "order",
  [changeWorkspaceViewMode.type]: "workspace_view",
};

/**
 * Actions that concern one terminal. Their changes are recorded per terminal, and one action can
 * cause several kinds.
 */
const terminalChanges: Record<string, TerminalChangeType[]> = {
  [updateTerminalTitle.type]: ["terminal_label"],
  [markActiveTerminalCommandAsDurational.type]: ["terminal_command"],
  [setActiveTerminalCommandExited.type]: ["terminal_command"],
  [setTerminalCwd.type]: ["terminal_directory"],
  // Changes made while the saved session was being restored only count from now on.
  [setTerminalStartupContextRestorationState.type]: ["terminal_directory", "terminal_command"],
};

/** Each action has those of its kind. */
interface ChangePayload {
  terminalId: string;
  workspaceId: string;
  workspace?: Workspace;
}

/** Detects when a workspace of this window differs from its template. */
export function* watchWorkspaceTemplateChanges(singletons: Singletons): Workflow {
  // These run beside the loop below, so waiting for an answer does not hold up the recording of
  // changes.
  yield* takeEvery(saveWorkspaceTemplate.request, handleSavedTemplate);
  yield* takeEvery(deleteWorkspaceTemplate.request, handleDeletedTemplate);

  // One change after another, because each is added to those recorded before it.
  const changes: Channel<Action> = yield* actionChannel(
    [
      ...Object.keys(workspaceChanges),
      ...Object.keys(terminalChanges),
      addWorkspace.type,
      updateTerminal.type,
      // The user may have made more changes while the template was being saved.
      updateWorkspaceTemplateId.type,
    ],
    buffers.expanding(),
  );
  while (true) {
    const action = yield* take(changes);
    if (updateTerminal.match(action)) {
      yield* handleChosenProtocol(action);
      continue;
    }
    const { type, payload } = action;
    // The cast is unchecked: a field is there only if this kind of action carries it, and the
    // branches below use the matching one.
    const { terminalId, workspaceId, workspace } = payload as ChangePayload;
    if (terminalChanges[type]) {
      for (const change of terminalChanges[type]) yield* handleTerminalChange(singletons, terminalId, change);
    } else if (workspaceChanges[type]) {
      yield* recordChanges(workspaceId, [{ type: workspaceChanges[type] }]);
    } else {
      // A new workspace brings itself in the payload, while a new link to a template brings only
      // the workspace's id.
      yield* detectAllChanges(singletons, workspace?.id ?? workspaceId);
    }
  }
}

/** A host that can be reached in several ways is asked about once, if the answer is saved. */
function* handleChosenProtocol({ payload: { id, changes } }: ReturnType<typeof updateTerminal>): Workflow {
  // Other updates of a terminal are of no interest to the template.
  if (!changes.connectionProtocol) return;
  const state: RootState = yield* select();
  const workspace = selectWorkspaceByTerminalId(state, id);
  if (workspace) yield* recordChanges(workspace.id, [{ type: "terminals" }]);
}

function* handleTerminalChange(
  singletons: Singletons,
  terminalId: string,
  type: TerminalChangeType,
): Workflow {
  const state: RootState = yield* select();
  const workspace = selectWorkspaceByTerminalId(state, terminalId);
  const terminal = getTerminal(state, terminalId);
  // The terminal may have been closed, or have left its workspace, while the action was queued.
  // Workspaces of other windows are left to those windows.
  if (!workspace || !terminal || workspace.windowId !== windowId()) return;
  const { workspaceTerminalId } = terminal;
  if (!workspaceTerminalId) {
    logger.info(
      `Workspace terminal id not found. Terminal: ${terminal.title}; Workspace: ${workspace.title}`,
    );
    return;
  }
  // Not every change can be stored for every terminal, and one that cannot be stored must not
  // raise a notice.
  if (!WorkspaceChangesResolver.canSaveTerminalChange(type, terminal, singletons)) return;
  yield* recordChanges(workspace.id, [{ type, workspaceTerminalId }]);
}

/** Records those of the given changes that still apply, in addition to the ones found before. */
function* recordChanges(workspaceId: string, changes: WorkspaceChange[]): Workflow {
  // The state is read anew on each call, so changes recorded by the previous call are included in
  // the merge.
  const state: RootState = yield* select();
  const workspace = selectWorkspaceById(state, workspaceId);
  if (!workspace || workspace.windowId !== windowId()) return;
  if (!WorkspaceChangesResolver.canSaveWorkspace(workspace)) return;
  const unsavedChanges = resolveChanges(state, workspace, changes);
  // Nothing is dispatched if the record stays as it was. That also covers a workspace that cannot
  // be turned into a template at the moment.
  if (deepEqual(unsavedChanges, workspace.unsavedChanges)) return;
  yield* putAccepted(
    unsavedChanges
      ? unsavedChangesDetected({ workspaceId, unsavedChanges })
      : unsavedChangesCleared({ workspaceId }),
  );
}

/**
 * Works out the complete new record. An undefined result means that the workspace equals its
 * template, and the caller then clears the record.
 */
function resolveChanges(
  state: RootState,
  workspace: Workspace,
  changes: WorkspaceChange[],
): UnsavedChanges | undefined {
  const template = workspaceTemplateByIdSelector(state, workspace.templateId);
  // With no template to compare with, the workspace counts as new and single changes are not
  // listed.
  if (!template) return { isNewWorkspace: true, changes: [] };
  const candidate = WorkspaceTemplate.createTemplateFromWorkspace({
    workspace,
    allTerminals: state.terminals.all,
    existingHosts: state.entities.hosts,
  });
  // The workspace cannot be expressed as a template now, so the earlier record is kept.
  if (!candidate) return workspace.unsavedChanges;
  const resolver = new WorkspaceChangesResolver(template, keepUnknownContexts(candidate, state));
  // A known change that is among the given ones is dropped here and comes back only if it still
  // applies. Say layout and one terminal's title are known and layout is given: if the panes are
  // back at the template's sizes, only the title remains; otherwise the title is followed by
  // layout.
  const isOther = (known: WorkspaceChange) => !changes.some((change) => deepEqual(change, known));
  const known = workspace.unsavedChanges?.changes ?? [];
  const present = [
    ...known.filter(isOther),
    ...changes.filter((change) => resolver.hasSpecificChange(change)),
  ];
  return present.length > 0 ? { isNewWorkspace: false, changes: present } : undefined;
}

function* detectAllChanges(singletons: Singletons, workspaceId: string): Workflow {
  const state: RootState = yield* select();
  const workspace = selectWorkspaceById(state, workspaceId);
  if (workspace?.windowId !== windowId()) return;
  // Several actions share a kind, so the seven entries of the table give five kinds.
  const types = new Set(Object.values(workspaceChanges));
  yield* recordChanges(
    workspaceId,
    [...types].map((type) => ({ type })),
  );
  // Each terminal is checked for three kinds, one call at a time, so that each call builds on the
  // record left by the one before. A workspace with two terminals takes six such calls after the
  // one above.
  for (const terminalId of workspace.orderedTerminalIds) {
    for (const type of new Set(Object.values(terminalChanges).flat())) {
      yield* handleTerminalChange(singletons, terminalId, type);
    }
  }
}

/** Waits for the answer to a request; returns nothing if it failed. */
function* awaitSuccess(
  family: { success: { type: string }; failure: { type: string } },
  { meta }: Action,
): Workflow<Action | undefined> {
  // Several requests can be under way at once, so an answer counts only if it has the id of this
  // request.
  const isAnswer = (type: string) => (action: Action) =>
    action.type === type && action.meta?.requestId === meta?.requestId;
  // The race returns only the winner's key, so success is undefined when the failure came first.
  const { success } = yield* race({
    success: take(isAnswer(family.success.type)),
    failure: take(isAnswer(family.failure.type)),
  });
  return success;
}

function* handleSavedTemplate(request: ReturnType<typeof saveWorkspaceTemplate.request>): Workflow {
  const { tabId } = request.payload;
  try {
    yield* linkToSavedTemplate(request);
  } finally {
    // Runs after success, failure and cancellation alike; otherwise the tab could not be saved
    // again. For a later save there is no mark, and deleting does nothing.
    if (tabId) tabsInFirstSave.delete(tabId);
  }
}

/** Links the tab's workspace to the template, so that saving it again updates that template. */
function* linkToSavedTemplate(request: ReturnType<typeof saveWorkspaceTemplate.request>): Workflow {
  const answer = yield* awaitSuccess(saveWorkspaceTemplate, request);
  // The request can carry another window's id, and only the window that made it shows the notice.
  if (!answer && (request as Action).meta?.windowId === windowId()) {
    yield* put(saveFailureNotice("It could not be stored on this device. Please try again."));
  }
  // After a failure the payload is empty, so the id is undefined and the next check ends the
  // workflow.
  const { local_id } = (answer?.payload ?? {}) as { local_id?: number };
  // Looked up after the answer, because the tab may have been closed or changed while the template
  // was being saved.
  const tab = selectTabById(yield* select(), request.payload.tabId);
  if (local_id === undefined || !isWorkspaceTab(tab) || tab.windowId !== windowId()) return;
  const { workspaceId } = tab;
  // The order matters: the new link triggers a full comparison, which finds changes made during
  // the save. Clearing afterwards could wipe out what it has found.
  yield* putAccepted(
    unsavedChangesCleared({ workspaceId }),
    updateWorkspaceTemplateId({ workspaceId, workspaceTemplateId: local_id }),
  );
}

function* handleDeletedTemplate(request: ReturnType<typeof deleteWorkspaceTemplate.request>): Workflow {
  const answer = yield* awaitSuccess(deleteWorkspaceTemplate, request);
  if (!answer) return;
  const state: RootState = yield* select();
  // Several workspaces can have been opened from the same template, so all of them are looked at.
  for (const { id: workspaceId, templateId, windowId: owner } of Object.values(state.workspaces.all)) {
    if (templateId !== request.payload || owner !== windowId()) continue;
    yield* put(clearWorkspaceTemplateId({ workspaceId }));
    // Recorded as new, so that the user can save the still open workspace as a fresh template.
    yield* put(
      unsavedChangesDetected({ workspaceId, unsavedChanges: { isNewWorkspace: true, changes: [] } }),
    );
  }
}
