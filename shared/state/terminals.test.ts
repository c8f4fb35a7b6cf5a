import assert from "node:assert/strict";
import { test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import { terminalRecord } from "#testing/terminals.ts";
import type { Action } from "../actions/create-action.ts";
import { openTerminalSearch } from "../actions/terminal.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { Connection } from "../connecting/connection.ts";
import type { Init } from "../records/base-entity.ts";
import { HistoryCommand } from "../records/history-command.ts";
import { Host, type HostFields } from "../records/host.ts";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import { type RootState, rootReducer } from "./root-reducer.ts";
import { generateTitleOfTab, getUniqueTitle, updateTitleOfTab } from "./tab-titles.ts";
import {
  activateTab,
  addNewTab,
  addTerminalTab,
  addWorkspaceTab,
  moveTerminalToNewTab,
  removeTab,
  reorderTerminalTabs,
  toggleSplitViewBroadcastMode,
} from "./tabs.ts";
import { addShellIntegrationActivatedConnection, terminalDisconnect } from "./terminal-connection.ts";
import { appendTerminalHistoryCommand, setTerminalHistory } from "./terminal-history.ts";
import {
  markActiveTerminalCommandAsDurational,
  setActiveTerminalCommandStarted,
  setTerminalCwd,
  setTerminalStartupContextRestorationState,
} from "./terminal-shell.ts";
import { activateTerminal, generateWorkspaceTerminalId } from "./terminals.ts";
import * as selectors from "./terminals-selectors.ts";
import { makeWorkspace } from "./workspace-record.ts";
import { addWorkspace } from "./workspaces.ts";

const reduce = (...dispatched: Action[]): RootState =>
  dispatched.reduce<RootState>(rootReducer, undefined as unknown as RootState);

const openTab = (name: string, changes: { windowId?: number; targetTabPosition?: number } = {}) =>
  addTerminalTab({
    id: `tab ${name}`,
    title: name,
    terminal: terminalRecord(name, { windowId: changes.windowId ?? 3 }),
    variant: "instant",
    targetTabPosition: changes.targetTabPosition,
  });
const openNewTab = (id: string) => addNewTab({ id, title: id, windowId: 3, tabType: "newTab" });
const inWindow = <Dispatched extends Action>(windowId: number, action: Dispatched) => ({
  ...action,
  meta: { ...action.meta, windowId },
});
const tabIds = (state: RootState, windowId = 3) => selectors.selectTabs(state, windowId).map(({ id }) => id);

test("duplicate titles are numbered, and replays show their time", (t) => {
  useTestEnvironment(t);
  const titles: [title: string, existing: string[], unique: string][] = [
    ["web", [], "web"],
    ["web", ["web", "web (1)", "db"], "web (2)"],
    ["web (7)", ["web (1)"], "web (2)"],
    ["a", ["a", "a (2)"], "a (3)"],
  ];
  for (const [title, existing, unique] of titles) assert.equal(getUniqueTitle(title, existing), unique);
  // No tab carries the label of another host.
  const opened: string[] = [];
  for (const label of ["web", "web", "web (1)", "web (1)"]) {
    const connection = new Connection({ protocol: "ssh", host: { label } });
    opened.push(generateTitleOfTab(connection, null, opened, ["web", "web (1)"]));
  }
  assert.deepEqual(opened, ["web", "web (2)", "web (1)", "web (1) (1)"]);

  const connectedAt = new Date(2024, 0, 5, 0, 7, 9).getTime();
  const replay = { protocol: "session-log", displayLabel: "web", host: new Host(), connectedAt } as const;
  assert.equal(generateTitleOfTab(replay, "x", ["x"]), "Log: web, 00:07:09 Jan 05, 2024");
});

test("a title follows the name of the host, unless the user has typed it", (t) => {
  useTestEnvironment(t);
  const connectionTo = (host: Init<HostFields>) => new Connection({ protocol: "ssh", host });
  const web = connectionTo({ label: "web" });
  const unnamed = connectionTo({
    address: "a.example",
    ssh_config: { port: 2222, identity: { username: "ada" } },
  });
  const cases: [title: string, former: Connection, connection: Connection, updated: string][] = [
    ["web", web, connectionTo({ label: "db" }), "db"],
    ["web (1)", web, connectionTo({ label: "db" }), "db"],
    ["web (1)", web, connectionTo({ label: "web", address: "b.example" }), "web (1)"],
    ["my server", web, connectionTo({ label: "db" }), "my server"],
    ["a.example", unnamed, web, "web"],
    ["ada@[a.example]:2222", unnamed, web, "web"],
  ];
  for (const [title, former, connection, updated] of cases) {
    assert.equal(updateTitleOfTab(title, former, connection), updated);
  }
});

test("the tabs of all windows are in one list, and each window changes only its own", (t) => {
  useTestEnvironment(t);
  const opened = [openTab("a"), openTab("other", { windowId: 4 }), openTab("b"), openTab("c")];
  const moved = reduce(
    ...opened,
    inWindow(3, reorderTerminalTabs({ oldIndex: 0, newIndex: 2 })),
    moveTerminalToNewTab({ terminalId: "a", newTabIndex: 1, newTabId: "new" }),
  );
  assert.deepEqual(tabIds(moved), ["tab b", "new", "tab c", "tab a"]);
  assert.deepEqual(tabIds(moved, 4), ["tab other"]);
  assert.equal(selectors.selectTabById(moved, "new")?.title, "a (1)");

  const active = [...opened, activateTab("tab b"), activateTab("tab other")];
  const closed: [string, string | undefined][] = [
    ["tab a", "tab b"],
    ["tab b", "tab c"],
    ["tab other", "tab b"],
    ["unknown", "tab b"],
  ];
  for (const [id, next] of closed) {
    const state = reduce(...active, removeTab(id));
    assert.equal(selectors.selectActiveTabId(state, 3), next, id);
    assert.equal(selectors.selectActiveTabId(state, 4), id === "tab other" ? undefined : "tab other");
  }
});

test("tabs opened from a new-tab screen replace it, in the order of opening", (t) => {
  useTestEnvironment(t);
  const state = reduce(
    openTab("a"),
    openNewTab("new"),
    openTab("b"),
    activateTab("new"),
    openTab("x", { targetTabPosition: 1 }),
    openTab("y", { targetTabPosition: 1 }),
    addWorkspaceTab({ id: "z", title: "", workspaceId: "", windowId: 3, targetTabPosition: 1 }),
  );
  assert.deepEqual(tabIds(state), ["tab a", "tab x", "tab y", "z", "tab b"]);
});

test("terminals record their events, and only one of them is active", (t) => {
  useTestEnvironment(t);
  const command = { terminalId: "a", command: "sleep 9" };
  const started = [
    openTab("a"),
    openTab("b", { windowId: 4 }),
    activateTerminal("a"),
    activateTerminal("b"),
    setTerminalStartupContextRestorationState({ terminalId: "a", state: "restoring" }),
    setTerminalCwd({ terminalId: "a", cwd: "/srv", isFromStart: true }),
    setTerminalCwd({ terminalId: "a", cwd: "/srv/www", isFromStart: true }),
    setActiveTerminalCommandStarted(command),
    markActiveTerminalCommandAsDurational({ terminalId: "a" }),
  ];
  const terminal = selectors.getTerminal(reduce(...started), "a");
  assert.equal(terminal?.isActive, false);
  assert.equal(terminal?.homeDirectory, "/srv");
  assert.deepEqual(terminal?.activeCommand, {
    command: "sleep 9",
    isDurational: true,
    isRead: false,
    isRestorationCommand: true,
  });
  const canceled = setTerminalStartupContextRestorationState({ terminalId: "a", state: "canceled" });
  const { cwd, activeCommand } = selectors.getTerminal(reduce(...started, canceled), "a")!;
  assert.deepEqual([cwd, activeCommand], [undefined, undefined]);

  const generate = generateWorkspaceTerminalId("a");
  const ids = [reduce(...started, generate), reduce(...started, generate, generateWorkspaceTerminalId("a"))];
  assert.equal(new Set(ids.map((state) => state.terminals.all.a!.workspaceTerminalId)).size, 1);

  const integrated = [
    addShellIntegrationActivatedConnection("of a"),
    addShellIntegrationActivatedConnection("of a"),
  ];
  const dropped = reduce(...started, ...integrated, terminalDisconnect("a"));
  assert.deepEqual(dropped.terminals.shellIntegrationActivatedConnections, []);
  assert.equal(dropped.terminals.all.a!.connectionProcess, "error");

  const ls = new HistoryCommand({ script: "ls", rating: 1 });
  const append = appendTerminalHistoryCommand({ terminalId: "a", command: ls });
  const { history } = reduce(
    ...started,
    append,
    setTerminalHistory({ terminalId: "a", commands: [], status: "success" }),
    append,
    append,
  ).terminals;
  assert.deepEqual(
    history.a?.commands.map(({ script, rating }) => [script, rating]),
    [["ls", 2]],
  );
});

test("a closed window leaves nothing in the state", (t) => {
  useTestEnvironment(t);
  const workspaceOf = (windowId: number) =>
    makeWorkspace({
      windowId,
      orderedTerminalIds: ["a"],
      layout: SplitViewLayoutTree.buildBalancedTree(["a"]),
    });
  const [doomed, kept] = [workspaceOf(3), workspaceOf(4)];
  const ofWindow = (windowId: number, name: string) => [
    openTab(name, { windowId }),
    activateTab(`tab ${name}`),
    toggleSplitViewBroadcastMode(`tab ${name}`),
    addShellIntegrationActivatedConnection(`of ${name}`),
    setTerminalHistory({ terminalId: name, commands: [], status: "" }),
    openTerminalSearch({ windowId, source: "" }),
  ];
  const survivor = [...ofWindow(4, "b"), addWorkspace({ workspace: kept, workspaceOrigin: "" })];
  const { terminals, workspaces } = reduce(
    ...ofWindow(3, "a"),
    addWorkspace({ workspace: doomed, workspaceOrigin: "" }),
    ...survivor,
    windowDestroyed(3),
  );
  const expected = reduce(...survivor);
  assert.deepEqual(
    { terminals, workspaces },
    { terminals: expected.terminals, workspaces: expected.workspaces },
  );
});
