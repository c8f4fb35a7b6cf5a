// Judges what the user sees: a huge folder on its way to the screen, its scrolling, and a terminal during a copy.

import assert from "node:assert/strict";
import { once } from "node:events";
import { closeSync, openSync, readdirSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { openHosts } from "#testing/connection-flow.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { transferList, untilCopiesEnd } from "#testing/sftp-screen.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus } from "#testing/terminal-tabs.ts";
import { startOnSftpScreen } from "../../ui-process/src/sftp/test-screen.ts";
import { type BenchHost, bench, destination, median } from "../support/bench-host.ts";
import { compare, judge } from "../support/judge.ts";
import { timeKeys } from "../tabs/crowded-window.ts";
import { FAR_DELAY_MS, runSftp } from "./copies.ts";

type Screen = Awaited<ReturnType<typeof startOnSftpScreen>>;

const ROUNDS = 3;

export async function judgeScreen(benchHost: BenchHost): Promise<void> {
  // Both judgements use this one screen, so they run one after the other: each changes what the
  // panes show.
  const screen = await startOnSftpScreen(bench);
  await judgeHugeFolder(screen, benchHost);
  await judgeEchoDuringCopy(screen, benchHost);
}

function folderWith(count: number): string {
  const folder = temporaryFolder(bench);
  // Opening for writing creates an empty file. It is closed at once, or 50,000 descriptors would
  // pile up.
  for (let number = 0; number < count; number++) closeSync(openSync(join(folder, `file-${number}`), "w"));
  return folder;
}

async function judgeHugeFolder({ page, right, sshd, direct }: Screen, benchHost: BenchHost): Promise<void> {
  const [huge, small, empty] = [folderWith(50_000), folderWith(100), folderWith(0)];
  // The screen and `sftp` log in to different servers, so each gets a relay of its own with the
  // same delay.
  const ourLink = await startTcpRelay(bench, sshd.port, FAR_DELAY_MS);
  const theirLink = await startTcpRelay(bench, benchHost.port, FAR_DELAY_MS);
  const { username, ssh_key } = direct.ssh_config!.identity!;
  // The connection goes to the relay's port, so the server is trusted under that port before the
  // host is chosen.
  await trustServer(page, { ...sshd, port: ourLink.port });
  await saveHostAt(page, "far", ourLink.port, { username, ssh_key });
  await right.choose("far");

  // Typing and waiting start together, so the page is already being watched when the folder's name
  // turns up in the navigation.
  const show = async (folder: string) => {
    // Looks in every frame, whereas a locator waits longer and longer between its looks.
    await Promise.all([
      right.typePath(folder),
      page.waitForFunction(
        (name) => document.querySelector(`#sftp-container-right nav [title="${name}"]`),
        basename(folder),
      ),
    ]);
  };
  const times = await compare(
    () => show(huge),
    () => runSftp(benchHost, theirLink.port, `ls -l ${huge}`),
    { roundCount: ROUNDS, prepare: () => right.goTo(empty) },
  );
  judge("50,000 entries on screen, far, against ls -l in sftp", times, 0.2);

  // The pane still shows the huge folder from the last round, so it has to be scrolled before
  // `show(small)` replaces it.
  const inHuge = await timeScrolling(page);
  await show(small);
  judge("a frame of scrolling in 50,000 entries, against 100", [inHuge, await timeScrolling(page)], 2);
}

/** The median time from the start of a frame to its end, while new rows come into view in every frame. */
async function timeScrolling(page: Page): Promise<number> {
  const times = await page.evaluate(async () => {
    const grid = document.querySelector("#sftp-container-right [role=grid]")!;
    const times: number[] = [];
    for (let frame = 0; frame < 120; frame++) {
      // Moves up and down in steps of 200 pixels: frame 0 is at 3,000, frame 15 at 0 and frame 29
      // at 2,800.
      grid.scrollTop = Math.abs((frame % 30) - 15) * 200;
      // Stays 0 if no scroll event fires, and the frame is then left out. The listener has to
      // capture, because the scroll event of an element does not bubble up to the window.
      let start = 0;
      // The scroll event opens the frame, and a task that is posted during it runs once it has been painted.
      addEventListener("scroll", () => (start = performance.now()), { capture: true, once: true });
      await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
      if (start > 0) times.push(performance.now() - start);
    }
    return times;
  });
  return median(times);
}

/** Any copy keeps the machine busy, so the same file is copied by `sftp` meanwhile, in turns. */
async function judgeEchoDuringCopy(
  { page, left, right, direct }: Screen,
  { openSsh, port }: BenchHost,
): Promise<void> {
  const source = temporaryFolder(bench);
  writeFileSync(join(source, "large"), "");
  // The file gets a length of 20 GB without its content being written. It has to be large enough
  // for a copy to outlast the key presses, which both sides check below.
  truncateSync(join(source, "large"), 20e9);
  await left.goTo(source);
  await right.choose("direct");
  await right.goTo(temporaryFolder(bench));
  await openHosts(page, direct);
  await untilTerminalHasFocus(page);

  // Goes to the terminal for the keys and then back to the panes, where the next drag takes place.
  // Backspace removes the "x" again, so the command line does not grow.
  const timeEcho = async () => {
    await page.keyboard.press("Control+3");
    await untilTerminalHasFocus(page);
    const time = await timeKeys(page, ["x", "Backspace"], "echo");
    await page.keyboard.press("Control+2");
    return time;
  };
  const copyWithSftp = async () => {
    const target = temporaryFolder(bench);
    const sftp = openSsh("sftp", ["-q", "-b", "-", destination], port);
    sftp.stdin!.end(`put ${join(source, "large")} ${target}\n`);
    // The first entry in the target shows that the login is over and the copy has begun.
    while (readdirSync(target).length === 0) await sleep(20);
    // Ends the copy once the keys have been timed. An exit code by then would mean that the echo
    // was measured without a copy beside it. The folder is removed only after the program has
    // closed, so nothing is still writing into it.
    return async () => {
      assert.equal(sftp.exitCode, null, "the copy is still running");
      sftp.kill();
      await once(sftp, "close");
      rmSync(target, { recursive: true });
    };
  };
  const rounds: [ours: number, theirs: number][] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const endSftp = await copyWithSftp();
    const theirs = await timeEcho();
    await endSftp();
    await left.dragTo(right, "large");
    const ours = await timeEcho();
    // The same check for our copy: its progress bar has to be there after the keys.
    assert.equal(await transferList(page).getByRole("progressbar").count(), 1, "the copy is still running");
    await transferList(page).getByRole("button", { name: "Discard" }).click();
    // The next round starts with `sftp`, which must not share the machine with a copy that is
    // still being discarded.
    await untilCopiesEnd(page);
    rounds.push([ours, theirs]);
  }
  // Sorting whole rounds by ratio keeps each pair together. Of the ratios 1.3, 0.9 and 1.1, the
  // middle one is judged, with its own two times.
  rounds.sort((a, b) => a[0] / a[1] - b[0] / b[1]);
  judge("a key in an SSH terminal during a copy, against one of sftp", rounds[ROUNDS >> 1]!, 1.2);
}
