import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { temporaryFolder } from "./temporary-folder.ts";

/** Two serial ports that are connected until the returned process is killed. */
export async function layCable(t: TestContext) {
  const folder = temporaryFolder(t);
  const [ours, theirs] = [join(folder, "ours"), join(folder, "theirs")];
  const cable = spawn("socat", [`pty,raw,echo=0,link=${ours}`, `pty,raw,echo=0,link=${theirs}`]);
  t.after(() => cable.kill());
  while (!existsSync(ours) || !existsSync(theirs)) await delay(10);
  return { ours, theirs, cable };
}
