// Records the videos and posters of "What's New" from the real program. Needs ffmpeg: node tools/record-whats-new.ts
import { execFileSync } from "node:child_process";
import { mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { Identity } from "#shared/records/identity.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { openShells, tabOf } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { cleanUp, bench as run } from "../bench/support/bench-host.ts";
import { changeTheme, saveHost, showVaults, startForPictures } from "./support/made-up-program.ts";

const LARGEST_VIDEO_BYTES = 400 * 1024;
const media = join(import.meta.dirname, "../ui-process/src/messages/whats-new/media");
const frames = temporaryFolder(run);

const page = await startForPictures({ width: 1024, height: 576 });
await changeTheme(page, "dark");

const hosts = {
  "Web server": "ubuntu",
  Database: "debian",
  "Build runner": "fedora",
  Gateway: "freebsd",
  Staging: "centos",
  "Home lab": "raspbian",
};
for (const [label, os_name] of Object.entries(hosts)) await saveHost(page, label, os_name);
for (const label of ["Deploy key", "Laptop", "Backups"]) {
  await saveRecord(page, "SET_SSHKEY", {
    entity: new SshKey({ label, private_key: makeSshKey(run, "ed25519").privateKey }),
  });
}
for (const username of ["deploy", "admin"]) {
  await saveRecord(page, "SET_IDENTITY", new Identity({ label: username, username, is_visible: true }));
}
await openShells(page, "Logs", "Deploy");

/** A step of a video, and how many seconds its result stays in view. */
type Step = [act: () => Promise<unknown>, seconds: number];

/** One picture for each step, so that the pace of a video does not depend on the machine's load. */
async function record(name: string, steps: Step[]): Promise<void> {
  const list: string[] = [];
  for (const [index, [act, seconds]] of steps.entries()) {
    await act();
    // Left over a tab, the pointer would bring up its tooltip.
    await page.mouse.move(1000, 560);
    await page.waitForTimeout(800);
    await page.screenshot({ path: join(frames, `${name}-${index}.png`) });
    list.push(`file ${name}-${index}.png`, `duration ${seconds}`);
  }
  // The last duration only counts if another picture follows it.
  writeFileSync(join(frames, "list"), [...list, list.at(-2)].join("\n"));
  const ffmpeg = (...args: string[]) =>
    execFileSync("ffmpeg", ["-y", "-loglevel", "error", ...args], { cwd: frames });
  const video = join(media, `${name}.mp4`);
  ffmpeg(
    "-f",
    "concat",
    "-i",
    "list",
    "-an",
    "-vf",
    "fps=20,format=yuv420p",
    "-crf",
    "23",
    "-movflags",
    "+faststart",
    video,
  );
  ffmpeg("-i", `${name}-0.png`, join(media, `${name}.webp`));
  if (statSync(video).size > LARGEST_VIDEO_BYTES) throw new Error(`The video "${name}" is too large.`);
}

const click = (target: Locator): Step => [() => target.click(), 1.4];
const press = (key: string, seconds = 0.3): Step => [() => page.keyboard.press(key), seconds];
const screen = (name: string) => page.getByRole("navigation").getByRole("button", { name, exact: true });
const openVaults: Step = [() => showVaults(page), 1.4];
const typeIn = (tab: string, command: string): Step => [
  async () => {
    await tabOf(page, tab).click();
    await page.waitForTimeout(500);
    await page.keyboard.type(`${command}\n`);
  },
  1.4,
];

try {
  mkdirSync(media, { recursive: true });
  await record("tabbed-navigation", [
    openVaults,
    typeIn("Logs", "echo OK: 3 jobs done, warning: 1 skipped"),
    typeIn("Deploy", "echo INFO deployed to 192.0.2.1"),
  ]);
  await record("command-palette", [
    openVaults,
    press("Control+J", 1.2),
    press("l"),
    press("o", 1),
    press("Enter", 1.4),
    press("Control+T", 1.8),
  ]);
  await showVaults(page);
  await record("keychain", [click(screen("Keychain")), click(screen("Hosts")), click(screen("Keychain"))]);
} finally {
  await cleanUp();
}
