import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { terminalError } from "#shared/actions/terminal.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import { answer, connectionFlow, openHosts, startOverAtPassword } from "#testing/connection-flow.ts";
import { dispatchAll } from "#testing/forms.ts";
import { startHttpProxy } from "#testing/http-proxy.ts";
import { startLinkedSession } from "#testing/linked-session.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { type Program, startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { type DeviceLine, startSshDevice } from "#testing/ssh-device.ts";
import { dropSessions, makeTestUser, type Sshd, startSshd, type TestUser } from "#testing/sshd.ts";
import { chooseInTabMenu, closeTabByButton, tabsOf, untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  connectionProcesses,
  pauseTyping,
  runInTerminal,
  terminalText,
  untilConnected,
  untilDropped,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";

/** How many rows the terminal is scrolled up, after Shift+PageUp was pressed so often without a pause. */
async function scrollUp(page: Page, times: number): Promise<number> {
  for (let pressed = 0; pressed < times; pressed++) await page.keyboard.press("Shift+PageUp");
  return page.evaluate(() => {
    const { active } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.buffer;
    return active.baseY - active.viewportY;
  });
}

/** Waits until so many terminals wait for a reconnect, and the next countdown takes so long. */
const untilQueueIs = (page: Page, timer: number, waiting: number) =>
  page.waitForFunction(
    ([timer, waiting]) => {
      const { reconnect } = storeForUi.store.getState();
      return reconnect.timer === timer && reconnect.terminalReconnectQueue.length === waiting;
    },
    [timer, waiting] as const,
  );

const histories = (page: Page) =>
  page.evaluate(() => storeForUi.store.getState().entities.histories.map(({ active }) => active));

function killPageAndBackground({ process: { pid } }: Program): void {
  const found = execFileSync("pgrep", ["-P", String(pid), "-f", "start-background"], { encoding: "utf8" });
  process.kill(Number(found), "SIGKILL");
  process.kill(pid!, "SIGKILL");
}

test(
  "a dropped session keeps its output, comes back by key or by itself, and is one entry of the history",
  needsRoot("to make a user"),
  async (t) => {
    const userDataPath = temporaryFolder(t);
    const { user, sshd, program, page } = await startLinkedSession(t, { userDataPath });
    await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
    await runInTerminal(page, "seq 300; echo $((400+2))");

    await dropSessions(sshd);
    await untilDropped(page);
    assert.match(await terminalText(page), /\n402\n/);
    const height = await page.evaluate(
      () => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.size.rows,
    );
    assert.equal(await scrollUp(page, 3), 3 * (height - 1));
    const isDropped = () =>
      page.evaluate(() =>
        Object.values(storeForUi.store.getState().terminals.all).some((each) => each.disconnectTimestamp),
      );
    for (let presses = 0; await isDropped(); presses++) {
      assert.ok(presses < 10, "Enter is heard although there is no pause");
      await page.keyboard.press("Enter");
      await page.waitForTimeout(300);
    }
    await pauseTyping(page);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);

    await page.evaluate(() => storeForUi.store.dispatch({ type: "ENABLE_AUTORECONNECT" }));
    await dropSessions(sshd);
    await untilDropped(page);
    await page.getByText("1 session is disconnected").waitFor();
    assert.ok((await scrollUp(page, 2)) >= height, "the notice has the focus, but leaves the text readable");
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
    assert.deepEqual(await histories(page), [true]);

    killPageAndBackground(program);
    const again = await startProgram(t, { userDataPath });
    const nextPage = await again.window(3);
    await nextPage.waitForFunction(() => storeForUi.store.getState().authorized);
    assert.deepEqual(await histories(nextPage), [false]);
  },
);

test(
  "a refused login reaches the server once, and starts over with all its questions",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["MaxAuthTries 1", "KbdInteractiveAuthentication no"]);
    const program = await startProgram(t, { args: [`ssh://127.0.0.1:${sshd.port}`] });
    const page = await program.window(3);
    await answer(page, "Who do you want to log in as?", "somebody");
    await answer(page, /can not be established/);
    await startOverAtPassword(page);
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", "wrong");
    await connectionFlow(page).getByText("Connection failed with connection log:").waitFor();
    // By then, its terminal would wait for a reconnect.
    await page.waitForTimeout(2000);
    const waiting = () => storeForUi.store.getState().reconnect.terminalReconnectQueue.length;
    assert.equal(await page.evaluate(waiting), 0);
    assert.equal(sshd.log.filter((line) => line.startsWith("Failed password")).length, 1);
    assert.deepEqual(await histories(page), []);

    await page.getByRole("button", { name: "Start over" }).click();
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", user.password);
    await untilConnected(page);
  },
);

test(
  "while a server is away the waits grow, and its terminal can be closed from the notice",
  needsRoot("to make a user"),
  async (t) => {
    const { sshd, page } = await startLinkedSession(t);
    await page.evaluate(async () => {
      await [...singletonsForUi.mediatorPool.values()][0]!.prompt.untilFree();
      storeForUi.store.dispatch({
        type: "RUN_SNIPPET_IN_ACTIVE_TERMINALS",
        payload: { script: "echo $((40+2)); sleep 600\necho never" },
        meta: { scope: "local" },
      } as never);
    });
    await untilTerminalSays(page, /\n42/);
    await dropSessions(sshd);
    process.kill(sshd.pid);
    await untilQueueIs(page, 0, 1);
    await untilQueueIs(page, 30_000, 1);
    await page.waitForFunction(() =>
      Object.values(storeForUi.store.getState().terminals.all).every(
        ({ connectionProcess }) => connectionProcess === "error",
      ),
    );
    assert.match(await terminalText(page), /\n42\s*$/);
    assert.equal(await connectionFlow(page).count(), 0, "nothing covers the text of the last session");
    // After "Reconnect", the next failure can overtake the terminal's removal from the queue.
    const id = await page.evaluate(() => Object.keys(storeForUi.store.getState().terminals.all)[0]!);
    await dispatchAll(page, [removeTerminalFromReconnectQueue({ id }), terminalError({ id })]);
    await untilQueueIs(page, 0, 1);
    await page.getByRole("button", { name: "Close all disconnected terminals" }).last().click();
    await untilQueueIs(page, 0, 0);
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
  },
);

test(
  "after a drop, a refused password is sent once for all tabs, though nobody answers the question for another",
  needsRoot("to make a user"),
  async (t) => {
    const { user, sshd, page } = await startLinkedSession(t);
    await chooseInTabMenu(tabsOf(page).first(), "Duplicate");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await untilConnected(page);
    execFileSync("chpasswd", { input: `${user.name}:another` });
    await dropSessions(sshd);
    await untilQueueIs(page, 0, 2);
    await connectionFlow(page).getByLabel("Password:").waitFor();
    // As after the time that a server allows for a login.
    await dropSessions(sshd);
    await connectionFlow(page).getByText("Connection failed with connection log:").waitFor();
    await untilQueueIs(page, 0, 0);
    assert.equal(sshd.log.filter((line) => line.startsWith("Failed password")).length, 1);
  },
);

test(
  "a refused password is also sent once where several terminals need it on their way, and stops no others",
  needsRoot("to make users"),
  async (t) => {
    const config = ["KbdInteractiveAuthentication no"];
    const [gate, one, other] = await Promise.all([1, 2, 3].map(() => startSshd(t, config)));
    const [gateUser, user] = [makeTestUser(t), makeTestUser(t)];
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    for (const sshd of [gate!, one!, other!]) await trustServer(page, sshd);
    const save = ({ port }: Sshd, { name, password }: TestUser, settings = {}) =>
      saveHostAt(page, `${name} at ${port}`, port, { username: name, password }, settings);
    const behindGate = { host_chain: { hosts_chain: [await save(gate!, gateUser)] } };
    const twice = await save(one!, user, behindGate);
    const hosts = [twice, twice, await save(other!, gateUser, behindGate)];

    const cases: [changed: TestUser, refusing: Sshd, processes: string[]][] = [
      [user, one!, ["blocked", "blocked", "succeeded"]],
      [gateUser, gate!, ["blocked", "blocked", "blocked"]],
    ];
    for (const [{ name, password }, refusing, processes] of cases) {
      await openHosts(page, ...hosts);
      await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 3);
      await untilConnected(page);
      execFileSync("chpasswd", { input: `${name}:another` });
      await dropSessions(gate!);
      await untilQueueIs(page, 0, 3);
      await untilEqual(async () => (await connectionProcesses(page)).sort(), processes);
      assert.equal(refusing.log.filter((line) => line.startsWith("Failed password")).length, 1);
      execFileSync("chpasswd", { input: `${name}:${password}` });
      // By then, the refusal is forgotten.
      await page.waitForTimeout(5000);
      for (const left of [2, 1, 0]) {
        await closeTabByButton(tabsOf(page).first());
        await page.waitForFunction(
          (left) => storeForUi.store.getState().terminals.tabs.length === left,
          left,
        );
      }
    }
  },
);

test("after a drop, a login that a proxy refuses is sent once for all hosts behind it, and a dead one holds up no other", async (t) => {
  const proxy = await startHttpProxy(t);
  const page = await (await startProgram(t)).window(3);
  const identity = { is_visible: false, username: "guest", password: proxy.password };
  const settings = { proxy: { type: "http", hostname: "127.0.0.1", port: proxy.port, identity } } as never;
  const hosts = [];
  for (const label of ["one", "other"]) {
    const { sshd, saveHost } = await startServerWithKey(t, page);
    await trustServer(page, sshd);
    hosts.push(await saveHost(label, settings));
  }
  await openHosts(page, ...hosts);
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
  await untilConnected(page);
  // As quick as a session that the server has turned away.
  await page.waitForTimeout(1000);

  proxy.cut();
  await untilQueueIs(page, 0, 2);
  await untilConnected(page);
  assert.equal(proxy.targets.length, 4);
  await page.waitForTimeout(1000);

  // The first one to try is the one that gets no answer.
  proxy.deadPort = hosts[0]!.ssh_config!.port!;
  proxy.cut();
  await untilQueueIs(page, 0, 2);
  await untilEqual(() => connectionProcesses(page), ["connecting", "succeeded"]);
  proxy.deadPort = undefined;
  await page.waitForTimeout(1000);
  proxy.cut();
  await untilConnected(page);
  await untilQueueIs(page, 0, 0);
  await page.waitForTimeout(1000);

  proxy.password = "another";
  proxy.cut();
  await untilQueueIs(page, 0, 2);
  await untilQueueIs(page, 0, 0);
  assert.deepEqual(await connectionProcesses(page), ["error", "error"]);
  assert.equal(proxy.refusals, 1);
  await untilTerminalSays(page, /The proxy has (?:just )?refused .*Press Enter to reconnect\.$/);
});

test("a terminal that drops asks for its code once, though another one waits for the same login's code", async (t) => {
  const lines: DeviceLine[] = [];
  let asking: DeviceLine | undefined;
  const device = await startSshDevice(t, {
    onLogin(attempt, line) {
      asking = line;
      if (attempt.method !== "keyboard-interactive") attempt.reject(["keyboard-interactive"]);
      else attempt.prompt([{ prompt: "Code:", echo: true }], () => attempt.accept());
    },
    onShell: (line) => void lines.push(line),
  });
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const host = await saveHostAt(page, "router", device.port, { username: "admin" });
  for (const question of [/can not be established/, undefined]) {
    await openHosts(page, host);
    if (question) await answer(page, question);
    await answer(page, "Code:", "123");
    await untilConnected(page);
  }
  for (const [index, processes] of [
    ["blocked", "succeeded"],
    ["blocked", "blocked"],
  ].entries()) {
    lines[index]!.socket.destroy();
    await untilEqual(() => connectionProcesses(page), processes);
    // Otherwise the next one to drop would wait longer.
    await untilQueueIs(page, 0, 0);
  }

  // The server has waited long enough.
  asking!.client.end();
  await untilEqual(async () => (await connectionProcesses(page)).sort(), ["blocked", "error"]);
  // The report of the failure, and then what follows from that, reach the state before these.
  for (const payload of [false, true]) {
    await page.evaluate(
      (payload) => storeForUi.store.dispatch({ type: "CHANGE_SAVE_CREDENTIALS", payload } as never),
      payload,
    );
    await page.waitForFunction(
      (payload) => storeForUi.store.getState().connectionFlow.saveCredentials === payload,
      payload,
    );
  }
  const queue = await page.evaluate(() => storeForUi.store.getState().reconnect.terminalReconnectQueue);
  assert.deepEqual(queue, []);
});

async function startOnDevice(t: TestContext, port: number): Promise<Page> {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await openHosts(page, await saveHostAt(page, "router", port, { username: "admin" }));
  await answer(page, /can not be established/);
  await untilTerminalSays(page, "Router>");
  return page;
}

test("a dropped terminal shows the link by which its user has to confirm the next login", async (t) => {
  const lines: DeviceLine[] = [];
  const device = await startSshDevice(t, {
    onLogin(attempt) {
      if (attempt.method !== "keyboard-interactive") attempt.reject(["keyboard-interactive"]);
      else attempt.prompt([], "", "Open https://login.example", () => lines.length === 0 && attempt.accept());
    },
    onShell: (line) => void lines.push(line),
  });
  const page = await startOnDevice(t, device.port);
  lines[0]!.socket.destroy();
  await untilEqual(() => connectionProcesses(page), ["connecting"]);
  // As the server does after half a minute of silence.
  await page.evaluate(() => {
    const [controller] = singletonsForUi.controllerMap.values();
    controller!.mediator.currentConnection!.delegate.onUserAwaited(true);
  });
  await connectionFlow(page).getByText("Open https://login.example").waitFor();
});

test("a dropped terminal keeps its text on screen while the server of its next login is silent without a word", async (t) => {
  const lines: DeviceLine[] = [];
  const device = await startSshDevice(t, {
    onLogin(attempt, line) {
      lines.push(line);
      if (lines.length === 1) attempt.accept();
    },
  });
  const page = await startOnDevice(t, device.port);
  lines[0]!.socket.destroy();
  await untilEqual(() => lines.length, 2);
  const isCovered = await page.evaluate(() => {
    const [controller] = singletonsForUi.controllerMap.values();
    controller!.mediator.currentConnection!.delegate.onUserAwaited(false);
    return controller!.isCovered;
  });
  assert.equal(isCovered, false);
});

test("a session that is lost as soon as it has opened comes back by itself, but only once", async (t) => {
  const device = await startSshDevice(t, {
    onShell: ({ client }) => void (device.logins < 3 && client.end()),
  });
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await openHosts(page, await saveHostAt(page, "router", device.port, { username: "admin" }));
  await answer(page, /can not be established/);
  await untilTerminalSays(
    page,
    "Router>\nRouter>\nThe server has closed the connection. Press Enter to reconnect.",
  );
  assert.equal(device.logins, 2);
  await pauseTyping(page);
  await page.keyboard.press("Enter");
  await untilTerminalSays(page, /reconnect\.\nRouter>$/);
});

test(
  "a terminal leaves the queue with its window, and later drops wait no longer for it",
  needsRoot("to make a user"),
  async (t) => {
    const { sshd, program, page } = await startLinkedSession(t);
    await dropSessions(sshd);
    process.kill(sshd.pid);
    await untilQueueIs(page, 30_000, 1);
    await program.startAgain(["--new-window"]);
    const other = await program.window(4);
    await other.waitForFunction(() => storeForUi.store.getState().authorized);
    await untilQueueIs(other, 30_000, 1);
    await page.close();
    await untilQueueIs(other, 0, 0);
  },
);
