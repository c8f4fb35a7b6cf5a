import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Browser } from "#native/desktop-shell/browser/browser.ts";
import { browserFolder } from "#native/desktop-shell/launch.ts";
import { type Program, startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";

/** All running processes that use the program's folder or were started by it. */
function processesOf({ userDataPath, process: main }: Program): { id: number; command: string }[] {
  const all = readdirSync("/proc").flatMap((name) => {
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, "utf8").replaceAll("\0", " ");
      // State and parent follow the command's name, which may itself contain spaces.
      const [state, parent] = readFileSync(`/proc/${name}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      return state === "Z" ? [] : { id: Number(name), parent: Number(parent), command };
    } catch {
      return [];
    }
  });
  return all.filter(({ id, parent, command }) => {
    return id !== process.pid && (command.includes(userDataPath) || parent === main.pid);
  });
}

/** Polls a condition for which there is no event. */
async function waitFor(isSo: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + 60_000;
  while (!(await isSo())) {
    assert.ok(Date.now() < end, `Still not so: ${isSo}`);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

const allAreGone = (program: Program) => waitFor(() => processesOf(program).length === 0);

test("a second launch hands over its arguments, and closing the last window ends all processes", async (t) => {
  // A terminal of a session that is over may still name its place for temporary files.
  const program = await startProgram(t, { env: { TMPDIR: "/no/such/place" } });
  // This must work even before the program knows whether there is a user, which a second window requires.
  await program.startAgain(["--new-window"]);
  const first = await program.window(3);
  const second = await program.window(4);
  await second.evaluate(() => storeForUi.store.dispatch({ type: "OPEN_SETTINGS" }));
  await program.window(2);

  await first.close();
  await program.startAgain(["ssh://one.example", "ssh://two.example"]);
  assert.equal(program.process.exitCode, null);

  const ended = once(program.process, "exit");
  await second.close();
  // An immediate relaunch must not hand its arguments to the instance that is exiting.
  const next = await startProgram(t, { userDataPath: program.userDataPath });
  assert.deepEqual(await ended, [0, null]);
  await next.window(3);
  await next.quit();
  await allAreGone(next);
});

test("a page or a background process that dies is restarted", async (t) => {
  // The computer's clock may be set right meanwhile.
  const setBack = "const { now } = Date; Date.now = () => now() - 3_600_000";
  const clock = `if (process.argv[1]?.endsWith("main.ts")) process.on("SIGUSR2", () => { ${setBack}; });`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(clock)}`;
  const program = await startProgram(t, { env: { NODE_OPTIONS } });
  const page = await program.window(3);
  const find = (part: string) => processesOf(program).filter(({ command }) => command.includes(part));

  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.evaluate(() => storeForUi.store.dispatch({ type: "SET_AUTHORIZED", payload: false }));
  await page.waitForFunction(() => !storeForUi.store.getState().authorized);
  const [background] = find("start-background");
  program.process.kill("SIGUSR2");
  process.kill(background!.id, "SIGKILL");
  // Only a new background process sets this again.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  assert.notEqual(find("start-background")[0]!.id, background!.id);
  assert.match(program.output(), /The background process has ended by itself: SIGKILL/);

  const killed = find("--type=renderer").map(({ id }) => id);
  for (const id of killed) process.kill(id, "SIGKILL");
  await waitFor(() => find("--type=renderer").some(({ id }) => !killed.includes(id)));
  await program.reconnect();
  await Promise.any(program.pages().map((page) => page.waitForSelector("#root > *")));
});

test("killing the browser or the main process leaves nothing behind", async (t) => {
  for (const victim of ["browser", "main"]) {
    const program = await startProgram(t);
    await program.window(3);
    const browser = processesOf(program).find(({ command }) => /--app=/.test(command))!;
    const ended = once(program.process, "exit");
    process.kill(victim === "main" ? program.process.pid! : browser.id, "SIGKILL");
    const [exitCode] = await ended;
    await allAreGone(program);
    if (victim === "browser") {
      assert.equal(exitCode, 1);
      assert.match(program.output(), /The browser that shows the windows has ended/);
    }

    // What is left of the dead instance must not keep the next one from starting, even if the computer's name has changed.
    const profileLock = join(browserFolder(program.userDataPath), "SingletonLock");
    rmSync(profileLock, { force: true });
    symlinkSync("former-name-1234", profileLock);
    const next = await startProgram(t, { userDataPath: program.userDataPath });
    await next.window(3);
    await next.quit();
  }
});

test("a start right after a crash waits for the browser of the killed program to end", async (t) => {
  const userDataPath = temporaryFolder(t);
  process.env.DISPLAY = await virtualScreen();
  const old = new Browser({
    profileFolder: browserFolder(userDataPath),
    address: "http://localhost:1/",
    bounds: { width: 900, height: 700 },
    hasDebuggingPort: false,
  });
  t.after(() => old.close());
  await old.firstPage;
  const tookNewWindow = once(old, "strangeWindow");
  const starting = startProgram(t, { userDataPath });
  await tookNewWindow;
  await old.close();
  const program = await starting;
  await program.window(3);
});
