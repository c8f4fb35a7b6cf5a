// Measures what sharing a terminal costs its host, how fast a guest's keys echo, and the memory that guests leave
// behind: node bench/sharing.ts

import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { openHosts } from "#testing/connection-flow.ts";
import { connectByHand } from "#testing/hand-written-peer.ts";
import type { Program } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  browserProcessesOf,
  familyOf,
  joinByLink,
  openSharingMenu,
  peopleIn,
  pressInSharingMenu,
  shareTerminal,
  signalAll,
  startGuest,
  startRestartableCloud,
  startSharer,
  untilScreensAreEqual,
} from "#testing/sharing.ts";
import { closeTabByButton, tabsOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { memoryOf } from "./support/page-memory.ts";

const FLOOD_ROUNDS = 3;
const FLOOD_LINES = 120_000;
const KEYS = 40;
/** The host keeps at least 0.7 of its speed. */
const FLOOD_LIMIT = 1.43;
const ECHO_LIMIT = 2;
const MEMORY_LIMIT = 1.1;

const cloud = await startRestartableCloud(bench);
const [ada, bob] = await Promise.all([startSharer(bench, cloud), startGuest(bench, cloud)]);
const [host, guest] = [ada.page, bob.page];
// They stand for two computers, so what the guest draws must not take the host's processors.
const half = Math.floor(availableParallelism() / 2);
runOnCores(ada.program, `0-${half - 1}`);
runOnCores(bob.program, `${half}-${2 * half - 1}`);
const { sshd, saveHost } = await startServerWithKey(bench, host);
await trustServer(host, sshd);
await openHosts(host, await saveHost("bench"));
await untilConnected(host);
await untilTerminalSays(host, /[#$] ?$/);
const file = join(temporaryFolder(bench), "flood");
const lines = Array.from({ length: FLOOD_LINES }, (_, line) => `${line} ${"text ".repeat(18)}\n`).join("");
writeFileSync(file, lines);

/** Processes that start later inherit the limit. */
function runOnCores({ process }: Program, cores: string): void {
  for (const pid of familyOf(process.pid!)) {
    spawnSync("taskset", ["--all-tasks", "--cpu-list", "--pid", cores, String(pid)]);
  }
}

/** Until the host's emulator has taken the last line. */
const timeFlood = () =>
  host.evaluate(async (file) => {
    const { terminalApi } = [...singletonsForUi.mediatorPool.values()][0]!;
    const { promise, resolve } = Promise.withResolvers<void>();
    const watch = terminalApi.terminal.onTitleChange((title) => title === "flooded" && resolve());
    const start = performance.now();
    terminalApi.type(`cat ${file}; printf '\\e]2;flooded\\a'\r`);
    await promise;
    watch.dispose();
    return performance.now() - start;
  }, file);

/**
 * Has the guest's program draw the flood by itself meanwhile, in a terminal of its own. On two computers its drawing
 * would cost the host nothing, but here they share memory and caches, and that is no cost of sharing a terminal.
 */
async function whileGuestDraws(measure: () => Promise<number>): Promise<number> {
  await guest.keyboard.press("Control+L");
  await untilConnected(guest);
  await untilTerminalHasFocus(guest);
  const drawing = await guest.evaluateHandle((lines) => {
    const { terminal } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi;
    const state = { isOver: false };
    void (async () => {
      for (let at = 0; !state.isOver; at = (at + 32_000) % lines.length) {
        await new Promise<void>((resolve) =>
          terminal.write(lines.slice(at, at + 32_000).replaceAll("\n", "\r\n"), resolve),
        );
      }
    })();
    return state;
  }, lines);
  const time = await measure();
  await drawing.evaluate((state) => {
    state.isOver = true;
  });
  await closeTabByButton(tabsOf(guest).first());
  await untilTabsAre(guest, []);
  return time;
}

/** From a key press until its echo is drawn. */
async function timeEcho(page: Page): Promise<number> {
  await untilTerminalHasFocus(page);
  const times: number[] = [];
  for (let count = 0; count < KEYS; count++) {
    const echo = await page.evaluateHandle(() => {
      const { terminal } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi;
      const { promise, resolve } = Promise.withResolvers<number>();
      let start = 0;
      addEventListener("keydown", () => (start = performance.now()), { capture: true, once: true });
      const column = terminal.buffer.active.cursorX;
      const watch = terminal.onRender(() => {
        if (terminal.buffer.active.cursorX === column) return;
        watch.dispose();
        resolve(performance.now() - start);
      });
      return { promise };
    });
    // Keys fall anywhere between two frames.
    await page.waitForTimeout(30 + 17 * Math.random());
    await page.keyboard.press("x");
    times.push(await echo.evaluate(({ promise }) => promise));
  }
  await page.keyboard.press("Control+U");
  return median(times);
}

async function stopSharing(): Promise<void> {
  await pressInSharingMenu(host, "Stop multiplayer");
  await untilTabsAre(guest, []);
}

await timeFlood();
const floods = {
  alone: [] as number[],
  besideGuest: [] as number[],
  watched: [] as number[],
  stalled: [] as number[],
};
for (let round = 0; round < FLOOD_ROUNDS; round++) {
  floods.alone.push(await timeFlood());
  floods.besideGuest.push(await whileGuestDraws(timeFlood));
  await joinByLink(bob, await shareTerminal(host));
  floods.watched.push(await timeFlood());
  await untilScreensAreEqual(host, guest);
  const browser = browserProcessesOf(bob.program);
  signalAll(browser, "SIGSTOP");
  floods.stalled.push(await timeFlood().finally(() => signalAll(browser, "SIGCONT")));
  await untilScreensAreEqual(host, guest);
  await stopSharing();
}
judge(
  "a flood with one guest, against unshared beside one",
  [median(floods.watched), median(floods.besideGuest)],
  FLOOD_LIMIT,
);
judge(
  "a flood with a guest that reads nothing, against unshared",
  [median(floods.stalled), median(floods.alone)],
  FLOOD_LIMIT,
);

const link = await shareTerminal(host);
await joinByLink(bob, link);
const ownEcho = await timeEcho(host);
await (await openSharingMenu(host)).getByRole("listitem", { name: "Guest 1" }).click();
await untilEqual(async () => (await peopleIn(guest)).at(-1), "Guest 1*");
judge("a controlling guest's echo, against the host's own", [await timeEcho(guest), ownEcho], ECHO_LIMIT);

async function joinAndLeave(count: number): Promise<number> {
  for (let round = 0; round < count; round++) {
    await (await connectByHand(bench, guest, link))!.close();
    await untilEqual(async () => (await peopleIn(host)).length, 2);
  }
  return memoryOf(host);
}
// The service lets no more than 60 guests of one network ask within a minute.
const afterFew = await joinAndLeave(5);
judge("the host's memory after 55 joins, against 5", [await joinAndLeave(50), afterFew], MEMORY_LIMIT, "MB");
await cleanUp();
