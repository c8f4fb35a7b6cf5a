// How long a window takes to show a flood of coloured lines over SSH, against OpenSSH's `ssh` in a terminal of another
// program, on the same server and with as many rows and columns. Then, how long a flood takes that begins right after the
// log-in, against a later one: node bench/screen-output.ts

import { execFileSync, spawn } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import type { HostFields } from "#shared/records/host.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { endWithTests } from "#testing/end-with-tests.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus } from "#testing/terminal-tabs.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";
import { installSystemPackages, isOnPath } from "../tools/set-up.mjs";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { compare, judge, timeOf } from "./support/judge.ts";
import { closeTabs } from "./tabs/close-tabs.ts";

const MEGABYTES = 30;
const SHORT_LINES = 2_000_000;
const ROUNDS = 5;

if (!isOnPath("xfce4-terminal")) installSystemPackages(["xfce4-terminal"]);

const folder = temporaryFolder(bench);
const colouredLines = join(folder, "coloured-lines");
const listing = execFileSync("ls", ["-lR", "--color=always", "/usr/lib", "/usr/share"], {
  maxBuffer: 2 ** 30,
});
await writeFile(colouredLines, Buffer.alloc(MEGABYTES * 1e6, listing.subarray(0, 2e6)));
// Whatever looks for the last line in each piece of output takes longest with short ones.
const shortLines = join(folder, "short-lines");
await writeFile(shortLines, "line\n".repeat(SHORT_LINES));

/** A command for a shell on the server, which shows a file each time that `print` is called. */
function makePrinter(name: string) {
  const [start, end] = [join(folder, `${name}-start`), join(folder, `${name}-end`)];
  execFileSync("mkfifo", [start, end]);
  // A terminal tells where its cursor is once it has taken all that came before this question.
  const print = `cat $file; printf "\\033[6n"; read -rsd R; echo > ${end}`;
  return {
    command: `exec bash -c 'while read -r file < ${start}; do ${print}; done'`,
    async print(file: string): Promise<void> {
      await writeFile(start, `${file}\n`);
      await readFile(end);
    },
  };
}

const [ours, theirs] = [makePrinter("ours"), makePrinter("theirs")];

/** Opens the host, whose startup snippet is our printer, in the only terminal of the window. */
async function logIn(page: Page, host: HostFields) {
  await closeTabs(page);
  await openHosts(page, host);
  await untilTerminalHasFocus(page);
  const size = await page.evaluate(() => {
    const [mediator] = singletonsForUi.mediatorPool.values();
    return mediator!.terminalApi.size;
  });
  // A debugger slows the page down.
  await page.context().browser()!.close();
  await ours.print("/dev/null");
  return size;
}

try {
  // The tests' own browser leaves out processes that make drawing faster.
  const program = await startProgram(bench, { env: { VELLMAR_BROWSER: findBrowser() } });
  const page = await program.window(3);
  const { sshd, key, saveHost } = await startServerWithKey(bench, page);
  await trustServer(page, sshd);
  const snippet = new Snippet({ label: "print", script: ours.command });
  const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
  const host = await saveHost("bench", { startup_snippet });
  const { rows, cols } = await logIn(page, host);

  const options = ["UserKnownHostsFile=/dev/null", "StrictHostKeyChecking=no"].flatMap((each) => [
    "-o",
    each,
  ]);
  const ssh = ["ssh", "-tt", "-F", "none", "-i", key.file, "-p", String(sshd.port), ...options];
  const terminal = ["--disable-server", "--hide-menubar", `--geometry=${cols}x${rows}`];
  endWithTests(
    spawn("xfce4-terminal", [...terminal, "-x", ...ssh, `${ownUserName}@127.0.0.1`, theirs.command], {
      env: { ...process.env, DISPLAY: await virtualScreen(), DBUS_SESSION_BUS_ADDRESS: "disabled:" },
      stdio: "ignore",
    }),
  );
  const times = await compare(
    () => ours.print(colouredLines),
    () => theirs.print(colouredLines),
  );
  judge(`${MEGABYTES} MB of coloured lines on the screen, against ssh in another terminal`, times, 1);

  // By now, the log-in of this terminal was long ago.
  const later: number[] = [];
  for (let round = 0; round < ROUNDS; round++) later.push(await timeOf(() => ours.print(shortLines)));
  const first: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await program.reconnect();
    await logIn(await program.window(3), host);
    first.push(await timeOf(() => ours.print(shortLines)));
  }
  const figures: [number, number] = [median(first), median(later)];
  judge(`${SHORT_LINES / 1e6} million short lines right after the log-in, against later`, figures, 1);
} finally {
  await cleanUp();
}
process.exit();
