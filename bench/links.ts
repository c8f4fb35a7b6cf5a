// Judges how fast bytes reach a page from another process, through a link against a bare WebSocket, and reports the
// memory of utility processes: node bench/links.ts
import { fork } from "node:child_process";
import { join } from "node:path";
import { handOverSocket } from "#shared/node/handed-over-socket.ts";
import { openServedPage } from "#testing/browser-page.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { UtilityProcess } from "../main-process/utility-processes/utility-process.ts";
import type {} from "./links.page.ts";
import { bench, cleanUp, median, memoryOf } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";

const MEGABYTE = 1024 * 1024;
/**
 * Both message sizes divide this evenly, into 3,200 messages of 64 KB or 51,200 of 4 KB, so the
 * page receives exactly the total that it waits for.
 */
const TOTAL = 200 * MEGABYTE;
const ROUNDS = 5;

const { page, pages } = await openServedPage(bench, join(import.meta.dirname, "links.page.ts"));
const script = join(import.meta.dirname, "links.process.ts");

// A link encodes each message, which weighs more on small ones.
for (const [size, atLeast] of [
  [64 * 1024, 0.5],
  [4 * 1024, 0.3],
] as const) {
  // These keys also serve as the first argument of the child processes and as the last part of the
  // socket's path.
  const speeds: Record<string, number[]> = { link: [], bare: [] };
  const processes = new Map(
    Object.keys(speeds).map((kind) => {
      const args = [kind, String(size), String(TOTAL / size)];
      return [kind, fork(script, args, { serialization: "advanced" })] as const;
    }),
  );
  // Routes a page's socket by the kind in its path to the child that serves it, so the bytes don't
  // pass through this process.
  pages.onUpgrade("ipc", (kind, request, socket, head) =>
    handOverSocket(processes.get(kind)!, request, socket, head),
  );
  for (let round = 0; round < ROUNDS; round++) {
    // The kinds take turns within a round, so that a change in the machine's load touches both.
    for (const kind of processes.keys()) {
      const ms = await page.evaluate(([kind, bytes]) => receive(kind, bytes), [kind, TOTAL] as const);
      // 200 MB in 400 ms, for example, are 500 MB/s. More is better here, which is why the limit
      // below is a lower one.
      speeds[kind]!.push(TOTAL / MEGABYTE / (ms / 1000));
    }
  }
  for (const process of processes.values()) process.kill();
  judge(
    `${size / 1024} KB at a time through a link, against a bare WebSocket`,
    [median(speeds.link!), median(speeds.bare!)],
    { atLeast },
    "MB/s",
  );
}

useTestEnvironment(bench);
for (const kind of ["service", "fido"]) {
  const script = join(import.meta.dirname, `../utilities-process/${kind}-process.ts`);
  const utility = new UtilityProcess(script, () => ({ deviceSettings: {}, userId: "" }));
  // The memory is read only once the process has reported its id, not while it is still starting.
  await utility.ipcId;
  // PSS splits memory shared between processes among them, so shared pages aren't counted in full.
  // The figure is only printed, not judged.
  console.log(`idle ${kind} process: ${Math.round(memoryOf(utility.subprocess.pid!).pss)} MB`);
  await utility.end();
}
await cleanUp();
