// How long a window takes to show a flood of coloured lines over SSH, against OpenSSH's `ssh` in a terminal of another
// program, on the same server and with as many rows and columns: node bench/screen-output.ts

import { execFileSync, spawn } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { endWithTests } from "#testing/end-with-tests.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus } from "#testing/terminal-tabs.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";
import { installSystemPackages, isOnPath } from "../tools/set-up.mjs";
import { bench, cleanUp } from "./support/bench-host.ts";
import { compare, judge } from "./support/judge.ts";

const MEGABYTES = 30;

if (!isOnPath("xfce4-terminal")) installSystemPackages(["xfce4-terminal"]);

const folder = temporaryFolder(bench);
const file = join(folder, "lines");
const listing = execFileSync("ls", ["-lR", "--color=always", "/usr/lib", "/usr/share"], {
  maxBuffer: 2 ** 30,
});
await writeFile(file, Buffer.alloc(MEGABYTES * 1e6, listing.subarray(0, 2e6)));

/** A command for a shell on the server, which shows the lines each time that `print` is called. */
function makePrinter(name: string) {
  const [start, end] = [join(folder, `${name}-start`), join(folder, `${name}-end`)];
  execFileSync("mkfifo", [start, end]);
  // A terminal tells where its cursor is once it has taken all that came before this question.
  const print = `cat ${file}; printf "\\033[6n"; read -rsd R; echo > ${end}`;
  return {
    command: `exec bash -c 'while read -r < ${start}; do ${print}; done'`,
    async print(): Promise<void> {
      await writeFile(start, "\n");
      await readFile(end);
    },
  };
}

try {
  // The tests' own browser leaves out processes that make drawing faster.
  const program = await startProgram(bench, { env: { VELLMAR_BROWSER: findBrowser() } });
  const page = await program.window(3);
  const { sshd, key, saveHost } = await startServerWithKey(bench, page);
  await trustServer(page, sshd);
  await openHosts(page, await saveHost("bench"));
  await untilTerminalHasFocus(page);
  const [ours, theirs] = [makePrinter("ours"), makePrinter("theirs")];
  const { rows, cols } = await page.evaluate((command) => {
    const [mediator] = singletonsForUi.mediatorPool.values();
    mediator!.terminalApi.type(`${command}\r`);
    return mediator!.terminalApi.size;
  }, ours.command);
  // A debugger slows the page down.
  await page.context().browser()!.close();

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
  const times = await compare(ours.print, theirs.print);
  judge(`${MEGABYTES} MB of coloured lines on the screen, against ssh in another terminal`, times, 1);
} finally {
  await cleanUp();
}
process.exit();
