import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateTitleOfTab } from "#shared/state/tab-titles.ts";
import { addWorkspaceTab } from "#shared/state/tabs.ts";
import { createTerminalObject } from "#shared/state/terminal-record.ts";
import { activateTerminal, addOrphanTerminal, removeTerminal } from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  selectWorkspaceById,
  selectWorkspaceTabById,
} from "#shared/state/terminals-selectors.ts";
import { makeWorkspace, type Workspace } from "#shared/state/workspace-record.ts";
import { addTerminalToWorkspace, addWorkspace } from "#shared/state/workspaces.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import { addConnectionController } from "../sessions/connection-actions.ts";
import { earlyTyping } from "../terminal/early-typing.ts";
import type { openWorkspaceConnection, openWorkspaceTabWithTerminals } from "./workspace-actions.ts";

type Payload<Maker extends (payload: never) => unknown> = Parameters<Maker>[0];

export function* openWorkspaceTabWithTerminalsImpl({
  workspaceTemplate: template,
  terminals,
  newTabId,
  workspaceMode,
  targetTabPosition,
  workspaceOrigin,
}: Payload<typeof openWorkspaceTabWithTerminals>): Workflow {
  const idsByEntry = new Map(terminals.map(({ id, workspaceTerminalId }) => [workspaceTerminalId, id]));
  const [first] = terminals;
  if (!first) return;
  // Built before anything is dispatched, so that a template that yields no workspace leaves no terminals behind.
  const workspace = makeWorkspace({
    windowId: first.windowId,
    orderedTerminalIds: template.workspaceTerminals.flatMap(({ id }) => idsByEntry.get(id) ?? []),
    layout: template.getLayoutForTerminals(terminals),
    templateId: template.local_id,
    title: template.label || "Workspace",
    viewMode: template.viewMode,
    workspaceMode,
  });
  for (const terminal of terminals) {
    if (workspace.orderedTerminalIds.includes(terminal.id)) yield* put(addOrphanTerminal({ terminal }));
  }
  const { id: workspaceId, title, windowId } = workspace;
  yield* putAccepted(
    addWorkspace({ workspace, workspaceOrigin }),
    addWorkspaceTab({ id: newTabId, title, workspaceId, windowId, targetTabPosition }),
  );
}

export function* openWorkspaceConnectionImpl({
  workspaceTabId,
  connection,
  title,
}: Payload<typeof openWorkspaceConnection>): Workflow {
  const state: RootState = yield* select();
  const tab = selectWorkspaceTabById(state, workspaceTabId);
  if (!tab) {
    logger.info("openWorkspaceConnectionImpl: Workspace tab was not found");
    return;
  }
  const workspace = selectWorkspaceById(state, tab.workspaceId);
  if (!workspace) {
    logger.info("openWorkspaceConnectionImpl: Workspace was not found");
    return;
  }
  connection.setAsWorkspaceConnection(workspace.templateId ?? null);
  const colorScheme = colorSchemeSelector(state, connection.colorScheme);
  const terminal = {
    ...createTerminalObject(
      crypto.randomUUID(),
      generateTitleOfTab(connection, title),
      workspace.windowId,
      colorScheme,
      connection,
    ),
    isActive: false,
    workspaceTerminalId: crypto.randomUUID(),
  };
  earlyTyping.expect(terminal.id);
  yield* put(addOrphanTerminal({ terminal }));
  yield* putAccepted(placeInLargestPane(workspace, terminal.id));

  const placed = yield* select(selectWorkspaceById, workspace.id);
  if (!placed?.orderedTerminalIds.includes(terminal.id)) {
    // The workspace was closed meanwhile; nothing has connected yet.
    yield* put(removeTerminal(terminal.id));
    return;
  }
  yield* put(activateTerminal(terminal.id));
  yield* put(addConnectionController({ id: terminal.id, connection }));
}

function placeInLargestPane({ id, layout, orderedTerminalIds }: Workspace, terminalId: string) {
  const largest = new SplitViewLayoutTree(layout).findNodeWithBiggestSquare();
  return addTerminalToWorkspace({
    workspaceId: id,
    sourceTerminalId: terminalId,
    targetTerminalId: largest.id,
    layout: largest.layout,
    position: "end",
    workspaceTabOrderTargetIndex: orderedTerminalIds.length,
  });
}
