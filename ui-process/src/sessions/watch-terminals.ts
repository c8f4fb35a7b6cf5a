import { call, delay, put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { closeTerminal, reconnectTab } from "#shared/actions/terminal.ts";
import { isReplayOfFile } from "#shared/connecting/session-log-data.ts";
import { closeTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateTerminalTabId, isTabWithTerminal, isTerminalTab } from "#shared/state/tab-record.ts";
import { generateTitleOfTab } from "#shared/state/tab-titles.ts";
import { addTerminalTab, removeTab } from "#shared/state/tabs.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import { createTerminalObject } from "#shared/state/terminal-record.ts";
import { addOrphanTerminal, removeTerminal } from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  getTerminal,
  selectTabById,
  selectTabByTerminalId,
  selectTabs,
  selectTerminalsByTab,
  selectTerminalsByTabId,
  selectWorkspaceByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import { removeWorkspaceTerminal } from "#shared/state/workspaces.ts";
import { windowId } from "../base/window/window-identity.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import { clearConnectionSteps } from "../connection-flow/flow-steps-state.ts";
import { earlyTyping } from "../terminal/early-typing.ts";
import {
  addConnectionController,
  disposeTerminalsInSingletons,
  openTerminalConnection,
} from "./connection-actions.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** Makes and reconnects the connections of terminals, and disposes of them when the terminals close. */
export function* watchTerminals(singletons: WindowSingletons): Workflow {
  yield* takeEvery(openTerminalConnection, handleOpenTerminalConnection, singletons, new Set<string>());
  yield* takeEvery(addConnectionController, handleAddConnectionController, singletons);
  yield* takeEvery(disposeTerminalsInSingletons, handleDisposeTerminalsInSingletons, singletons);
  yield* takeEvery(reconnectTab, handleReconnectTab);
  yield* takeEvery(reconnectTerminal, ({ payload: { terminalId, connectionOrigin } }) =>
    singletons.controllerMap.get(terminalId)?.reconnect(connectionOrigin),
  );
  const closingTabs = new Set<string>();
  yield* takeEvery(closeTab, handleCloseTab, closingTabs);
  yield* takeEvery(closeTerminal, handleCloseTerminal, closingTabs);
}

type ActionOf<Maker extends (...args: never) => unknown> = ReturnType<Maker>;

const loadController = () => import("./connection-controller.ts");

/** Opens a tab for the connection, and connects it. */
function* handleOpenTerminalConnection(
  { mediatorPool }: WindowSingletons,
  titlesOnTheirWay: Set<string>,
  { payload }: ActionOf<typeof openTerminalConnection>,
): Workflow {
  const { connection, title: given, targetTabPosition, isExpected } = payload;
  // Load the emulator while the new tab's action makes its round trip through the main process.
  void mediatorPool.load();
  void loadController();
  const state: RootState = yield* select();
  const colorScheme = colorSchemeSelector(state, connection.colorScheme);
  const titles = selectTabs(state, windowId())
    .filter(isTabWithTerminal)
    .map((tab) => tab.title);
  const hostLabels = state.entities.hosts.map(({ label }) => label);
  // Tabs that are opened in quick succession are not in the state yet, and must not all get the same number.
  const title = generateTitleOfTab(connection, given, [...titles, ...titlesOnTheirWay], hostLabels);
  titlesOnTheirWay.add(title);
  const id = crypto.randomUUID();
  if (isExpected !== false) earlyTyping.expect(id);
  const terminal = createTerminalObject(id, title, windowId(), colorScheme, connection);
  yield* putAccepted(
    addTerminalTab({
      title,
      id: generateTerminalTabId(),
      terminal: { ...terminal, isActive: false },
      variant: targetTabPosition === undefined ? "animated" : "instant",
      targetTabPosition,
    }),
  );
  titlesOnTheirWay.delete(title);
  yield* put(addConnectionController({ id, connection, isExpected }));
}

function* handleAddConnectionController(
  singletons: WindowSingletons,
  { payload }: ActionOf<typeof addConnectionController>,
): Workflow {
  const { id, connection, ...options } = payload;
  const { controllerMap, mediatorPool, store, runner } = singletons;
  const recordBefore = yield* select(getTerminal, id);
  const { ConnectionController } = yield* call(loadController);
  yield* call(() => mediatorPool.load());
  const record = yield* select(getTerminal, id);
  // Meanwhile another request may have created the controller, or the terminal may have been closed.
  if (controllerMap.has(id) || (recordBefore && !record)) return;

  const { protocol } = connection;
  const osc52Enabled = protocol !== "stream" && protocol !== "session-log";
  const mediator = mediatorPool.getOrCreateInstance(id, { osc52Enabled });
  const controller = new ConnectionController({ mediator, connection, store, runner, ...options });
  controllerMap.set(id, controller);
  if (!record) {
    const colorScheme = colorSchemeSelector(yield* select(), connection.colorScheme);
    const title = generateTitleOfTab(connection);
    const terminal = createTerminalObject(id, title, windowId(), colorScheme, connection);
    yield* putAccepted(addOrphanTerminal({ terminal }));
  }
  // The view draws the terminal first, so that the shell starts in the right size.
  yield* delay(0);
  // The terminal may have been closed by then.
  if (controllerMap.get(id) === controller && !isReplayOfFile(connection)) controller.connect();
}

/** Ends whatever still runs for terminals that have already been removed from the state. */
function* handleDisposeTerminalsInSingletons(
  { controllerMap, mediatorPool }: WindowSingletons,
  { payload: terminals }: ActionOf<typeof disposeTerminalsInSingletons>,
): Workflow {
  for (const { id, connectionId } of terminals) {
    controllerMap.get(id)?.dispose();
    controllerMap.delete(id);
    mediatorPool.disposeInstance(id);
    yield* put(clearConnectionSteps(connectionId));
  }
}

/** Terminals that are connected are left alone. */
function* handleReconnectTab({ payload }: ActionOf<typeof reconnectTab>): Workflow {
  const state: RootState = yield* select();
  const failed = selectTerminalsByTabId(state, payload.tabId).filter(
    ({ connectionProcess }) => connectionProcess === "error",
  );
  for (const { id } of failed)
    yield* put(reconnectTerminal({ terminalId: id, connectionOrigin: payload.connectionOrigin }));
}

/** Navigation has already chosen the next tab. The sessions end first, then their records are removed. */
function* handleCloseTab(closingTabs: Set<string>, { payload: tabId }: ActionOf<typeof closeTab>): Workflow {
  const state: RootState = yield* select();
  const tab = selectTabById(state, tabId);
  if (!tab || closingTabs.has(tabId)) return;
  closingTabs.add(tabId);
  const terminals = selectTerminalsByTab(state, tab);
  for (const { id } of terminals) yield* put(closeTerminal(id));
  yield* putAccepted(removeTab(tabId));
  for (const { id } of terminals) yield* removeClosedTerminal(id);
  closingTabs.delete(tabId);
}

/** A terminal that is closed on its own leaves its workspace, or closes its tab. */
function* handleCloseTerminal(
  closingTabs: Set<string>,
  { payload: id }: ActionOf<typeof closeTerminal>,
): Workflow {
  const state: RootState = yield* select();
  const tab = selectTabByTerminalId(state, id);
  if (tab && closingTabs.has(tab.id)) return;
  if (isTerminalTab(tab)) yield* put(closeTab(tab.id));
  else yield* removeClosedTerminal(id);
}

function* removeClosedTerminal(terminalId: string): Workflow {
  const state: RootState = yield* select();
  const workspace = selectWorkspaceByTerminalId(state, terminalId);
  if (workspace) yield* put(removeWorkspaceTerminal({ workspaceId: workspace.id, terminalId }));
  if (getTerminal(state, terminalId)) yield* put(removeTerminal(terminalId));
}
