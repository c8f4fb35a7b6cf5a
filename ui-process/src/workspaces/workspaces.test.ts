/*
 * Runs the workspace workflows in a simulated window whose actions travel over a pair of links and
 * return marked as local. One test takes random steps from fixed seeds and checks that the
 * terminals keep their places; the other follows a single split and its undoing in detail.
 * Dispatching does not change the state at once, so both tests call `settle` before they check
 * results.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Action } from "#shared/actions/create-action.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { generateTerminalTabId, isTerminalTab, isWorkspaceTab } from "#shared/state/tab-record.ts";
import { addTerminalTab, removeTab, reorderTerminalTabs } from "#shared/state/tabs.ts";
import { removeTerminal } from "#shared/state/terminals.ts";
import {
  selectTabByTerminalId,
  selectTabs,
  selectWorkspaceByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import {
  removeWorkspaceTerminal,
  reorderSplitViewPanes,
  resizeSplitView,
  swapWorkspaceTabs,
} from "#shared/state/workspaces.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { checkPlaces } from "#testing/terminal-places.ts";
import { terminalRecord } from "#testing/terminals.ts";

// A page's modules read their window's identity from its address.
Object.assign(globalThis, { location: new URL("http://localhost/?type=primary&id=3") });
/**
 * Imported dynamically because static imports are evaluated before the module's body, when
 * `location` would not have been set yet.
 */
const { watchWorkspaces } = await import("./watch-workspaces.ts");
const { moveWorkspaceTerminalToNewTab, splitTerminal } = await import("./workspace-actions.ts");

const PROBE = "PROBE";

/** A window whose actions are relayed and come back asynchronously, as in the program. */
function openWindow(t: TestContext) {
  useTestEnvironment(t);
  const [near, far] = connectedLinks();
  // Counts the relayed actions other than probes, so that `settle` can tell whether workflows have
  // sent more.
  let traffic = 0;
  let hearProbe = () => {};
  // The far end plays the relay: it returns each action to the window, marked as local.
  far.on<Action>(ACTION_CHANNEL, (action) => {
    if (action.type !== PROBE) traffic += 1;
    far.emit(ACTION_CHANNEL, markLocal(action));
  });
  near.on<Action>(ACTION_CHANNEL, ({ type }) => type === PROBE && hearProbe());
  const { store, runner, follow } = createReplica(near, {
    windowId: 3,
    state: rootReducer(undefined, { type: "start" }),
  });
  follow();
  const connections = new Map<string, Connection>();
  // A terminal without an entry in `connections` gets a controller with no connection, so the
  // workflows have nothing to mark for it. The random test relies on this.
  const controllerMap = {
    get: (id: string) => ({ connection: connections.get(id), mediator: {} }),
  };
  runner.run(watchWorkspaces, { controllerMap } as never);

  return {
    connections,
    getState: () => store.getState(),
    dispatch: (action: Action) => void store.dispatch(action),
    /** Waits until all dispatched actions have come back, including those that workflows dispatched in response. */
    async settle(): Promise<void> {
      // Relies on the links keeping their order: when a probe returns, whatever was sent before it
      // has returned too. If three actions are under way and `traffic` is 0, the first pass notes
      // 0 and ends with 3, so a second pass runs; it ends with 3 again, and the loop stops.
      // Starting from -1 ensures at least one probe.
      for (let seen = -1; seen !== traffic; ) {
        seen = traffic;
        await new Promise<void>((resolve) => {
          hearProbe = resolve;
          store.dispatch({ type: PROBE });
        });
      }
    },
  };
}

const open = (id: string) =>
  addTerminalTab({
    id: generateTerminalTabId(),
    title: id,
    terminal: terminalRecord(id, { connectionProcess: "succeeded" }),
    variant: "instant",
  });

/**
 * The same seed gives the same numbers. The product stays below 2 ** 53, so the arithmetic is
 * exact. Seed 1 first gives 1,015,568,748 / 2 ** 32, about 0.236, with which `pick` takes index 1
 * of six items.
 */
function randomNumbers(seed: number) {
  let state = seed;
  const next = () => {
    state = (state * 1_664_525 + 1_013_904_223) % 2 ** 32;
    return state / 2 ** 32;
  };
  // An empty list gives `undefined`, which the `!` hides from the compiler; callers whose list may
  // be empty have to check.
  return { next, pick: <Item>(items: readonly Item[]) => items[Math.floor(next() * items.length)]! };
}

test("whatever is split, moved and closed, every terminal has its place", async (t) => {
  for (let seed = 1; seed <= 20; seed++) {
    const { getState, dispatch, settle } = openWindow(t);
    const { next, pick } = randomNumbers(seed);
    const live = new Set<string>();
    let opened = 0;

    // Opening a terminal must stay the first step, since the setup below calls it by its index.
    const steps: (() => void)[] = [
      () => {
        const id = `terminal ${opened++}`;
        live.add(id);
        dispatch(open(id));
      },
      () => {
        // Both picks may give the same terminal, so splitting a terminal with itself is tried as
        // well.
        const [terminalId, targetTerminalId] = [pick([...live]), pick([...live])];
        const [layout, position] = [
          pick(["horizontal", "vertical"] as const),
          pick(["start", "end"] as const),
        ];
        dispatch(splitTerminal({ terminalId, targetTerminalId, layout, position, windowId: 3 }));
      },
      () => {
        const terminalId = pick([...live]);
        // A terminal outside any workspace sends "none", so that a move naming an unknown
        // workspace is also covered.
        const workspaceId = selectWorkspaceByTerminalId(getState(), terminalId)?.id ?? "none";
        const move = { workspaceId, terminalId, newTabId: generateTerminalTabId(), newTabIndex: opened % 4 };
        dispatch(moveWorkspaceTerminalToNewTab(move));
      },
      () => {
        const { length } = selectTabs(getState(), 3);
        const [oldIndex, newIndex] = [Math.floor(next() * length), Math.floor(next() * length)];
        dispatch(reorderTerminalTabs({ oldIndex, newIndex }));
      },
      () => {
        const workspace = pick(Object.values(getState().workspaces.all));
        if (!workspace) return;
        const { id: workspaceId, layout, orderedTerminalIds } = workspace;
        const [item, swapWith] = [pick(orderedTerminalIds), pick(orderedTerminalIds)];
        dispatch(swapWorkspaceTabs({ workspaceId, item, swapWith }));
        // Equal shares that add up to 1, such as 0.5 and 0.5 for two children.
        const sizes = layout.children.map(() => 1 / layout.children.length);
        dispatch(resizeSplitView({ workspaceId, nodeId: layout.id, sizes }));
        dispatch(
          reorderSplitViewPanes({
            workspaceId,
            sourceTerminalId: item,
            targetTerminalId: swapWith,
            layout: "vertical",
          }),
        );
      },
      () => {
        // Keeps at least three terminals alive, so that picking from `live` never meets an empty
        // set.
        if (live.size < 4) return;
        const terminalId = pick([...live]);
        live.delete(terminalId);
        // Looked up once before the clicks, so the second click repeats the first one's request
        // even if the state has changed since.
        const tab = selectTabByTerminalId(getState(), terminalId);
        const workspace = selectWorkspaceByTerminalId(getState(), terminalId);
        // A second click arrives before the first one has been relayed.
        for (let click = 0; click < 2; click++) {
          if (workspace) dispatch(removeWorkspaceTerminal({ workspaceId: workspace.id, terminalId }));
          else if (isTerminalTab(tab)) dispatch(removeTab(tab.id));
          dispatch(removeTerminal(terminalId));
        }
      },
    ];
    for (let count = 0; count < 6; count++) steps[0]!();
    await settle();
    for (let count = 0; count < 120; count++) {
      pick(steps)();
      // Often the user is faster than the relay.
      if (next() < 0.4) continue;
      await settle();
      checkPlaces(getState(), live);
    }
  }
});

test("a split brings two terminals into one tab, and moving one out dissolves the workspace", async (t) => {
  const { connections, getState, dispatch, settle } = openWindow(t);
  for (const id of ["a", "b"]) {
    // Registered so that the marks which the workflows set on the connections can be read back
    // below.
    connections.set(id, new Connection({ protocol: "local" }));
    dispatch(open(id));
  }
  await settle();
  dispatch(
    splitTerminal({
      terminalId: "b",
      targetTerminalId: "a",
      layout: "horizontal",
      position: "end",
      windowId: 3,
    }),
  );
  await settle();
  const [tab, ...others] = getState().terminals.tabs;
  assert.ok(isWorkspaceTab(tab) && others.length === 0);
  const { orderedTerminalIds, layout, id: workspaceId } = getState().workspaces.all[tab.workspaceId]!;
  // The order of tabs is separate from the layout: the moved terminal comes first here, while
  // position "end" puts its pane after the target's.
  assert.deepEqual(orderedTerminalIds, ["b", "a"]);
  assert.deepEqual(
    layout.children.map(({ id, size }) => [id, size]),
    [
      ["a", 0.5],
      ["b", 0.5],
    ],
  );
  const isOfWorkspace = () => [...connections.values()].map((connection) => connection.isWorkspaceConnection);
  assert.deepEqual(isOfWorkspace(), [true, true]);
  assert.ok(Object.values(getState().terminals.all).every((terminal) => terminal.workspaceTerminalId));

  const newTabId = generateTerminalTabId();
  dispatch(moveWorkspaceTerminalToNewTab({ workspaceId, terminalId: "a", newTabId, newTabIndex: 0 }));
  await settle();
  const { terminals, workspaces } = getState();
  // Index 0 puts "a" in front. The former workspace tab now shows "b" and has taken over that
  // terminal's title.
  assert.deepEqual(
    terminals.tabs.map((each) => isTerminalTab(each) && [each.terminalId, each.title]),
    [
      ["a", "a"],
      ["b", "b"],
    ],
  );
  // Only "b" was left, so the workspace was removed, and both connections lost their mark, not
  // just that of the terminal that moved.
  assert.deepEqual([workspaces.all, isOfWorkspace()], [{}, [false, false]]);
});
