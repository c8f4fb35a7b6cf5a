import assert from "node:assert/strict";
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host } from "#shared/records/host.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { connectionFlow, saveRecord } from "#testing/connection-flow.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { dropSessions, makeTestUser, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  runInTerminal,
  untilConnected,
  untilTerminalHasFocus,
  untilTerminalSays,
  untilUserIsKnown,
} from "#testing/terminal-tabs.ts";

const readState = (page: Page): Promise<RootState> =>
  page.evaluate(() => JSON.parse(JSON.stringify(storeForUi.store.getState())));

const dispatchLocal = (page: Page, type: string, payload: unknown) =>
  page.evaluate(
    ({ type, payload }) => void storeForUi.store.dispatch({ type, payload, meta: { scope: "local" } }),
    { type, payload },
  );

/** Waits until the window's state is as wanted. */
async function untilState(page: Page, isWanted: (state: RootState) => unknown): Promise<RootState> {
  const end = Date.now() + 60_000;
  while (true) {
    const state = await readState(page);
    if (isWanted(state)) return state;
    assert.ok(Date.now() < end, `The state never fulfilled ${isWanted}`);
    await page.waitForTimeout(50);
  }
}

const terminalsOf = ({ terminals }: RootState) => Object.values(terminals.all);

test("a saved workspace opens again after a restart, as it was", async (t) => {
  const { homePath } = useTestEnvironment(t);
  const directory = join(temporaryFolder(t), 'it\'s "here"');
  mkdirSync(directory);
  const program = await startProgram(t);
  const page = await program.window(3);
  // A shell of the user's choice, which the workspace must open too.
  const shell = join(temporaryFolder(t), "bash");
  symlinkSync("/bin/bash", shell);
  await page.evaluate(
    (path) => storeForUi.store.dispatch({ type: "SET_LOCAL_TERMINAL_PATH", payload: { path } }),
    shell,
  );

  await untilUserIsKnown(page);
  const commands = [`cd '${directory.replace("'", "'\\''")}'`, "true", "sleep 54321"];
  for (const [index, command] of commands.entries()) {
    await page.keyboard.press("Control+L");
    await untilState(page, ({ terminals }) => terminals.tabs.length === index + 1);
    await untilConnected(page);
    await untilState(page, (state) => terminalsOf(state).every(({ cwd }) => cwd));
    await untilTerminalHasFocus(page);
    await page.keyboard.type(`${command}\n`);
  }
  await untilState(page, (state) => terminalsOf(state).some((each) => each.activeCommand?.isDurational));
  await untilState(page, (state) => terminalsOf(state).some(({ cwd }) => cwd === directory));
  const [first, second, third] = Object.keys((await readState(page)).terminals.all);
  for (const [terminalId, targetTerminalId, layout] of [
    [second, first, "horizontal"],
    [third, second, "vertical"],
  ]) {
    const split = { terminalId, targetTerminalId, layout, position: "end", windowId: 3 };
    await dispatchLocal(page, "SPLIT_TERMINAL", split);
  }
  await untilState(
    page,
    ({ workspaces }) => Object.values(workspaces.all)[0]?.orderedTerminalIds.length === 3,
  );

  const state = await readState(page);
  const [workspace] = Object.values(state.workspaces.all);
  const made = WorkspaceTemplate.createTemplateFromWorkspace({
    workspace: workspace!,
    allTerminals: state.terminals.all,
    existingHosts: [],
  })!;
  // One more terminal, whose host is no longer there when the template is opened.
  const gone = new WorkspaceTerminal({ id: "gone", host: new Host({ local_id: 99, ssh_config: {} }) });
  const layoutRoot = new SplitViewLayoutTree(made.workspaceLayoutRoot)
    .split(state.terminals.all[third!]!.workspaceTerminalId!, gone.id, {
      layout: "horizontal",
      position: "start",
    })
    .toJSON();
  const workspaceTemplate = made.clone({
    workspaceTerminals: [...made.workspaceTerminals, gone],
    workspaceLayout: { layoutRoot },
  });
  const tabId = state.terminals.tabs[0]!.id;
  const saved = await requestInPage(page, "SAVE_WORKSPACE_TEMPLATE", {
    workspaceTemplate: JSON.parse(JSON.stringify(workspaceTemplate)),
    tabId,
  });
  const { local_id } = (saved as { result: { local_id: number } }).result;
  await untilState(page, ({ workspaces }) => Object.values(workspaces.all)[0]?.templateId === local_id);
  await program.quit();

  const later = await startProgram(t, { userDataPath: program.userDataPath });
  const window = await later.window(3);
  await window.waitForFunction(() => storeForUi.store.getState().authorized);
  // On a busy machine the shells are ready before the terminals, which wait for their font, can take the focus.
  const fontsMayLoad = Promise.withResolvers<void>();
  await window.route("**/*.woff2", (route) => fontsMayLoad.promise.then(() => route.continue()));
  await dispatchLocal(window, "OPEN_WORKSPACE_TEMPLATE", { template: local_id });
  await untilState(window, (state) => terminalsOf(state).length === 3);
  await untilConnected(window);
  await window.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  fontsMayLoad.resolve();
  await untilState(window, (state) =>
    terminalsOf(state).some(({ activeCommand }) => activeCommand?.command.includes("54321")),
  );
  const directories = [directory, homePath, homePath].toSorted();
  await untilState(window, (state) => {
    const found = terminalsOf(state).map(({ cwd }) => cwd ?? "");
    return found.toSorted().every((each, index) => each === directories[index]);
  });
  await untilTerminalHasFocus(window);

  const reopened = await readState(window);
  const [again] = Object.values(reopened.workspaces.all);
  assert.equal(again!.templateId, local_id);
  const shapeOf = (terminals: RootState["terminals"], { layout }: { layout: typeof layoutRoot }) =>
    new SplitViewLayoutTree(layout).mapDepthFirst<unknown>({
      onLeaf: ({ id, size }) => [terminals.all[id]!.workspaceTerminalId, size],
      onSplit: (node, mapChild) => [node.layout, node.size, ...node.children.map(mapChild)],
    });
  assert.deepEqual(shapeOf(reopened.terminals, again!), shapeOf(state.terminals, workspace!));
  // The restored command may run in the terminal that has the keyboard.
  await window.keyboard.press("Control+C");
  assert.equal(await runInTerminal(window, "echo $BASH"), shell);
});

test(
  "the command that a saved workspace restarts on a slow remote shell is no change to be saved",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    await trustServer(page, sshd);
    const host = await saveHostAt(page, "far", sshd.port, { username: user.name, password: user.password });
    const startupSnippet = { startupDirectory: "/usr", startupScript: "sleep 54321" };
    const workspaceTemplate = new WorkspaceTemplate({
      workspaceTerminals: [{ host, protocol: "ssh", startupSnippet }],
    });
    const saved = await saveRecord<WorkspaceTemplate>(page, "SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
    await dispatchLocal(page, "OPEN_WORKSPACE_TEMPLATE", { template: saved.local_id });
    // As if the shell took its time to begin.
    await page.waitForFunction(() => {
      const [mediator] = singletonsForUi.mediatorPool.values();
      if (!mediator) return false;
      const exec = mediator.execSnippet.bind(mediator);
      mediator.execSnippet = (...command) => void window.setTimeout(exec, 1500, ...command);
      return true;
    });
    const state = await untilState(page, (state) =>
      terminalsOf(state).some((each) => each.startupContextRestorationState === "restored"),
    );
    const { command, isRestorationCommand } = terminalsOf(state)[0]!.activeCommand!;
    assert.deepEqual([command, isRestorationCommand], ["cd /usr && sleep 54321", true]);

    // The command must not start again by itself, perhaps hours later.
    await dropSessions(sshd);
    await untilState(page, (state) => terminalsOf(state)[0]!.cwd === "/usr");
    assert.equal(terminalsOf(await readState(page))[0]!.activeCommand!.command, "cd /usr");
  },
);

test("what is typed before a local shell is there does not get into the command that its workspace restarts", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const startupSnippet = { startupDirectory: "/usr", startupScript: "sleep 54321" };
  const workspaceTemplate = new WorkspaceTemplate({
    workspaceTerminals: [{ protocol: "local", startupSnippet }],
  });
  const saved = await saveRecord<WorkspaceTemplate>(page, "SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
  await page.evaluate(() => {
    const stop = storeForUi.store.subscribe(() => {
      const [mediator] = singletonsForUi.mediatorPool.values();
      if (!mediator) return;
      stop();
      mediator.terminalApi.type("echo typed in $PW");
    });
  });
  await dispatchLocal(page, "OPEN_WORKSPACE_TEMPLATE", { template: saved.local_id });
  await untilTerminalSays(page, /echo typed in \$PW$/);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("D\n");
  await untilTerminalSays(page, /\ntyped in .+\n.*cd \/usr && sleep 54321$/);
});

test("a protocol that a saved workspace has to ask for can be saved with it", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const host = await saveRecord<Host>(page, "SAVE_HOST", {
    host: new Host({ label: "both", address: "127.0.0.1", ssh_config: { port: 1 }, telnet_config: {} }),
  });
  const workspaceTemplate = new WorkspaceTemplate({ workspaceTerminals: [{ host, protocol: null }] });
  const saved = await saveRecord<WorkspaceTemplate>(page, "SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
  await dispatchLocal(page, "OPEN_WORKSPACE_TEMPLATE", { template: saved.local_id });
  await connectionFlow(page).getByText("Choose protocol").waitFor();
  assert.deepEqual(Object.values((await readState(page)).workspaces.all)[0]!.unsavedChanges, undefined);
  await page.keyboard.press("Enter");
  await untilState(page, ({ workspaces }) =>
    Object.values(workspaces.all)[0]!.unsavedChanges?.changes.some(({ type }) => type === "terminals"),
  );
});
