// What recording and replay cost the terminal, what a large log costs in memory on its way up and down, and how soon
// the Logs screen opens with a long history: node bench/session-logs.ts
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { History } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import { maxScrollbackSize, setScrollbackSize } from "#shared/state/terminal-settings.ts";
import { userSelector } from "#shared/state/user.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  appendRecording,
  logsFolderOf,
  megabytes,
  openLog,
  showLogs,
  switchAutocomplete,
  untilPrompt,
  untilUploaded,
} from "#testing/session-logs.ts";
import { childrenOf } from "#testing/sshd.ts";
import { Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { type Device, settled, startDevice } from "../background-process/src/account/test-program.ts";
import { closeTab } from "../ui-process/src/logs/test-devices.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { BenchService } from "./support/bench-service.ts";
import { judge } from "./support/judge.ts";

/**
 * Three parts share one service. The first two use a single signed-in device: logs of 50 and 500
 * MB go up and down while peak memory is watched, then floods of output are timed plain, recorded
 * and replayed. That device quits before the last part, which starts two more, with 200 and 20,000
 * history entries, and times the Logs screen in each. Speeds and times are medians of five rounds,
 * and the kinds alternate within a round so that a busy machine affects them alike.
 */
const ROUNDS = 5;
const FLOOD_MB = 20;
const HISTORY_BATCH = 100;

async function startSignedIn(service: BenchService, user: Teammate): Promise<Device> {
  const device = await startDevice(bench, service);
  await settled(device);
  await device.ask("LOGIN", user.login);
  return device;
}

/** In MB/s, from the terminal's first megabyte on. The source is never more than one ahead of what is drawn. */
const measureFlood = (page: Page) =>
  page.evaluate(async (total) => {
    // Polls every 5 ms and returns the amount actually reached, since output may have passed the
    // mark between two looks.
    const reach = async (size: number) => {
      while (true) {
        // A terminal that doesn't exist yet counts as 0, so measuring can begin before a replay
        // has opened its tab.
        const taken = [...singletonsForUi.mediatorPool.values()][0]?.getOutputSizeInMb() ?? 0;
        if (taken >= size) return { taken, at: performance.now() };
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    };
    // For example, 1.5 MB at 1,000 ms and 19 MB at 2,750 ms give 1000 * 17.5 / 1750 = 10 MB/s.
    const [start, end] = [await reach(1.5), await reach(total - 1)];
    return (1000 * (end.taken - start.taken)) / (end.at - start.at);
  }, FLOOD_MB);

async function judgeFloods(device: Device): Promise<void> {
  const { page } = device;
  const listing = join(temporaryFolder(bench), "listing");
  const { stdout } = spawnSync("ls", ["-lR", "--color=always", "/usr/lib"], { maxBuffer: 2 ** 30 });
  // Buffer.alloc repeats the listing until the 20 MB are full, or cuts it off there.
  writeFileSync(listing, Buffer.alloc(FLOOD_MB * 2 ** 20, stdout));
  await switchAutocomplete(page, "DISABLED");
  // A replay keeps as many lines, and output is slower until the scrollback is full.
  await page.evaluate((action) => storeForUi.store.dispatch(action), setScrollbackSize(maxScrollbackSize));
  const { sshd, saveHost } = await startServerWithKey(bench, page);
  await trustServer(page, sshd);

  const flood = async (label: string, enabled: boolean) => {
    // Set before the host is opened, so that it applies from the start of the session.
    await device.ask("UPDATE_VAULT_LOG_SETTINGS", { vaultId: null, enabled });
    await openHosts(page, await saveHost(label));
    await untilPrompt(page);
    // The measurement starts along with the typing, because it has to see the flood pass its first
    // mark.
    const [speed] = await Promise.all([measureFlood(page), page.keyboard.type(`cat ${listing}\n`)]);
    // measureFlood reads the first terminal in the pool, so a tab left open would be measured in
    // place of the next one.
    await closeTab(page);
    return speed;
  };
  const speeds = { plain: [] as number[], recorded: [] as number[], replay: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    speeds.plain.push(await flood(`plain ${round}`, false));
    const label = `recorded ${round}`;
    speeds.recorded.push(await flood(label, true));
    // The replay below opens this log, so its upload has to be finished.
    await untilUploaded(page, label);
    await showLogs(page);
    speeds.replay.push((await Promise.all([measureFlood(page), openLog(page, label)]))[0]);
    await closeTab(page);
  }
  const plain = median(speeds.plain);
  // At least 0.85 means that 17 MB/s against 20 MB/s just passes.
  judge(
    "a recorded flood against an unrecorded one",
    [median(speeds.recorded), plain],
    { atLeast: 0.85 },
    "MB/s",
  );
  judge("its replay against an unrecorded flood", [median(speeds.replay), plain], { atLeast: 0.85 }, "MB/s");
}

/** The most memory, in MB, that each process has held during the work. */
async function peaksDuring(pids: number[], work: () => Promise<void>): Promise<number[]> {
  // This resets the kernel's high-water mark.
  for (const pid of pids) writeFileSync(`/proc/${pid}/clear_refs`, "5");
  await work();
  // The kernel gives the peak in kB, so 204,800 becomes 200 MB. The processes have to be alive
  // still, or their status files can't be read.
  return pids.map(
    (pid) => Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))![1]) / 1024,
  );
}

async function judgeTransfers(service: BenchService, device: Device): Promise<void> {
  const background = childrenOf(device.program.process.pid!).find((pid) =>
    readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("start-background"),
  )!;
  const folder = logsFolderOf(device.program);
  const transfer = async (size: number) => {
    const label = `${size} MB`;
    // The size serves as the id, which keeps the two logs apart.
    const session_log_data = createSessionLogData({ id: String(size) });
    await appendRecording(folder, session_log_data, megabytes(size));
    const entry = new History({
      label,
      connected_at: Date.now(),
      active: true,
      log_status: "WRITING",
      session_log_data,
    });
    // The recording and its entry are made before the peaks are reset, so only the upload and the
    // download count.
    const localId = await device.ask("PUSH_HISTORY", entry);
    return peaksDuring([background, service.pid], async () => {
      await device.ask("DEACTIVATE_HISTORY", { localIds: [localId], prepareLog: true });
      await untilUploaded(device.page, label);
      // Removed once uploaded, so that the download can't find the recording still in place.
      rmSync(join(folder, session_log_data.name));
      await device.ask("DOWNLOAD_SESSION_LOG_FILE", localId);
    });
  };
  // A log ten times as large may raise a peak by 30% at most: from 200 MB to 260 MB, say. Holding
  // the whole log in memory would show up here.
  const [small, large] = [await transfer(50), await transfer(500)];
  // The names follow the order in which transfer passes the process ids.
  for (const [index, name] of ["background", "service"].entries()) {
    judge(`the ${name}'s peak for a 500 MB log against 50 MB`, [large[index]!, small[index]!], 1.3, "MB");
  }
}

/** A program that has synced so many entries from another device. */
async function startWithHistory(service: BenchService, count: number): Promise<Device> {
  const user = await Teammate.signUp(bench, service, `entries${count}`);
  const host = new Host({ label: "web", address: "web.example", ssh_config: { port: 22 } });
  // The count has to be a multiple of the batch: 250 would make 300 entries, and timeOpening would
  // wait in vain for exactly 250.
  for (let made = 0; made < count; made += HISTORY_BATCH) {
    // Entries lie one minute apart, going back from now, so 20,000 of them span almost 14 days.
    const entries = Array.from({ length: HISTORY_BATCH }, (_, index) =>
      History.createFromConnection({ host, protocol: "ssh" }, new Date(Date.now() - (made + index) * 60_000)),
    );
    user.store.database.transaction(() => {
      for (const entry of entries) user.store.historyService.setHistory(entry);
    });
    await user.facade.syncHistory(userSelector(user.state));
  }
  // The entries were made in the teammate's own store, so the new device has to get them through
  // the service.
  return startSignedIn(service, user);
}

/** From the click in a fresh page, which has never shown the screen, until its rows are painted. */
async function timeOpening({ page, program }: Device, count: number): Promise<number> {
  // Runs in the page, where variables of this process don't exist, so the count is handed over as
  // an argument.
  const isLoaded = (count: number) => storeForUi.store.getState().entities.histories.length === count;
  await page.waitForFunction(isLoaded, count, { timeout: 300_000, polling: 100 });
  // The previous round left the Logs screen open. Leaving it before the reload keeps the new page
  // from starting there.
  await page.evaluate(() =>
    storeForUi.store.dispatch({ type: "OPEN_TAB", payload: "/hosts", meta: { scope: "local" } }),
  );
  await page.reload();
  await program.window(3);
  await page.bringToFront();
  const button = page.getByRole("navigation").getByRole("button", { name: "Logs", exact: true });
  // Hovering first keeps the effects of the pointer's arrival out of the measured time.
  await button.hover();
  // The click and the clock both run in the page, so no messages between the processes are timed.
  return button.evaluate(async (element: HTMLElement) => {
    await new Promise((resolve) => requestIdleCallback(resolve));
    const start = performance.now();
    element.click();
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector("[data-type=log]"));
    // Frame callbacks run before their frame is painted. The rows found in one callback are on the
    // screen only by the next.
    await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}

async function judgeScreen(service: BenchService): Promise<void> {
  const [short, long] = [await startWithHistory(service, 200), await startWithHistory(service, 20_000)];
  const times = { short: [] as number[], long: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    times.short.push(await timeOpening(short, 200));
    times.long.push(await timeOpening(long, 20_000));
  }
  judge("the Logs screen with 20,000 entries against 200", [median(times.long), median(times.short)], 2);
}

try {
  const service = await BenchService.start(bench);
  const device = await startSignedIn(service, await Teammate.signUp(bench, service, "ada"));
  await judgeTransfers(service, device);
  await judgeFloods(device);
  await device.program.quit();
  await judgeScreen(service);
} finally {
  await cleanUp();
}
