import assert from "node:assert/strict";
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, statfsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import type { BrowserContext, Page } from "playwright-core";
import { changeTheme } from "#shared/state/ui.ts";
import { endWithTests } from "#testing/end-with-tests.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { connectToWindows, type Program, startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";

/** The guard only checks every ten seconds. */
const PATIENCE_MS = 240_000;
const isInOwnNamespace = process.env.VELLMAR_TEST_DISKS === "1";

if (!isInOwnNamespace) {
  test("the disk with the user's data runs full", needsRoot("to resize a mounted disk"), (t) => {
    // In its own namespace a test may mount a disk, and no other process sees it.
    const ownNamespace = ["--map-root-user", "--mount"];
    if (spawnSync("unshare", [...ownNamespace, "true"]).status !== 0) {
      return t.skip("This machine allows no namespaces.");
    }
    const { NODE_TEST_CONTEXT, ...env } = process.env;
    const { status, stdout } = spawnSync(
      "unshare",
      [...ownNamespace, process.execPath, ...process.execArgv, import.meta.filename],
      { env: { ...env, VELLMAR_TEST_DISKS: "1" }, encoding: "utf8", timeout: PATIENCE_MS },
    );
    assert.equal(status, 0, stdout);
  });
} else {
  test("with too little disk space at start, a notice is shown and no process is left", async (t) => {
    const userDataPath = makeDisk(t, 190);
    const program = await startProgram(t, { userDataPath });
    const ended = once(program.process, "exit");
    await answerNotice(await findNotice(program, "Not enough disk space for Vellmar"));
    assert.deepEqual(await ended, [0, null]);
    assert.deepEqual(processesNaming(userDataPath), []);
  });

  /** Each spoils a folder, and gives the path of what the program is to use. */
  const unusable: Record<string, (folder: string) => string> = {
    "on a read-only disk": (folder) => {
      execFileSync("mount", ["-o", "remount,ro", folder]);
      return folder;
    },
    "where a single file cannot be written": (folder) => {
      // Root may write every file, but not a folder.
      mkdirSync(join(folder, "browser/Default/Preferences"), { recursive: true });
      return folder;
    },
    "where the path leaves no room for sockets": (folder) => join(folder, "a".repeat(95 - folder.length)),
  };
  for (const [name, spoil] of Object.entries(unusable))
    test(`${name}, a window says so, and nothing is left behind`, async (t) => {
      const userDataPath = spoil(makeDisk(t, 900));
      const temporary = temporaryFolder(t);
      const env = {
        ...process.env,
        DISPLAY: await virtualScreen(),
        VELLMAR_BROWSER: join(import.meta.dirname, "../../testing/browser.sh"),
        DBUS_SESSION_BUS_ADDRESS: "disabled:",
        VELLMAR_DEBUGGING_PORT: "1",
        TMPDIR: temporary,
      };
      const script = join(import.meta.dirname, "../main.ts");
      const program = endWithTests(
        spawn(process.execPath, [script, `--user-data-dir=${userDataPath}`], { env }),
      );
      const ended = once(program, "exit");
      const said = text(program.stderr);
      const folders = () => readdirSync(temporary).filter((name) => name.startsWith("vellmar-"));
      while (folders().length === 0) await new Promise((resolve) => setTimeout(resolve, 50));
      let windows: BrowserContext | undefined;
      const shown = {
        pages: () => windows?.pages() ?? [],
        async reconnect() {
          windows = await connectToWindows(t, join(temporary, folders()[0]!));
        },
      };
      const notice = await findNotice(shown, "Vellmar cannot store its data");
      // Who has started it in a terminal reads the message there.
      if (name === "on a read-only disk") program.kill("SIGINT");
      else await answerNotice(notice);
      assert.deepEqual(await ended, [1, null]);
      assert.equal((await said).trim().split("\n").length, 1, await said);
      assert.deepEqual([folders(), processesNaming(temporary)], [[], []]);
    });

  test("when disk space runs out, a warning is followed by an orderly exit that loses nothing", async (t) => {
    const userDataPath = makeDisk(t, 480);
    const program = await startProgram(t, { userDataPath });
    const window = await program.window(3);
    const warning = await findNotice(program, "Your disk is almost full");
    assert.equal(warning, window);
    await answerNotice(warning);
    await window.evaluate((action) => void storeForUi.store.dispatch(action), changeTheme({ theme: "dark" }));

    const ended = once(program.process, "exit");
    resizeDisk(userDataPath, usedMb(userDataPath) + 150);
    const notice = await findNotice(program, "Not enough disk space for Vellmar");
    assert.deepEqual(program.pages(), [notice]);
    await answerNotice(notice);
    assert.deepEqual(await ended, [0, null]);
    assert.deepEqual(processesNaming(userDataPath), []);

    resizeDisk(userDataPath, 900);
    const next = await startProgram(t, { userDataPath });
    const theme = await (await next.window(3)).waitForFunction(
      () => storeForUi.store.getState().lifecycle.hydrated && storeForUi.store.getState().ui.theme,
    );
    assert.equal(await theme.jsonValue(), "dark");
    await next.quit();
  });
}

function makeDisk(t: TestContext, mb: number): string {
  const folder = mkdtempSync(join(tmpdir(), "v-"));
  execFileSync("mount", ["-t", "tmpfs", "-o", `size=${mb}m`, "tmpfs", folder]);
  t.after(() => {
    execFileSync("umount", ["--lazy", folder]);
    rmdirSync(folder);
  });
  return folder;
}

function resizeDisk(folder: string, mb: number): void {
  execFileSync("mount", ["-o", `remount,size=${mb}m`, folder]);
}

function usedMb(folder: string): number {
  const { blocks, bfree, bsize } = statfsSync(folder);
  return Math.ceil(((blocks - bfree) * bsize) / 1024 / 1024);
}

/**
 * Finds the page that shows the notice: a window of the program, or a separate one. The browser exits with its last
 * window, and a new browser then shows the notice.
 */
async function findNotice(program: Pick<Program, "pages" | "reconnect">, message: string): Promise<Page> {
  while (true) {
    if (program.pages().length === 0) await program.reconnect().catch(() => {});
    for (const page of program.pages()) {
      const isThere = await page
        .getByText(message)
        .isVisible()
        .catch(() => false);
      if (isThere) return page;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

async function answerNotice(page: Page): Promise<void> {
  // The page may be gone before the click is over.
  await page
    .getByRole("button", { name: "OK" })
    .click()
    .catch(() => {});
}

/** Running processes whose command line contains this text. Exited processes have no command line. */
function processesNaming(text: string): string[] {
  return readdirSync("/proc").flatMap((id) => {
    if (!/^\d+$/.test(id) || id === String(process.pid)) return [];
    try {
      const commandLine = readFileSync(`/proc/${id}/cmdline`, "utf8");
      return commandLine.includes(text) ? [commandLine] : [];
    } catch {
      return [];
    }
  });
}
