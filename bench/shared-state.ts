// Measures the time and memory that a large change in the background process needs to reach three windows, compared
// with encoding and decoding the same data once: node bench/shared-state.ts
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Page } from "playwright-core";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import { decode, encode } from "#shared/codec/codec.ts";
import { Host } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { startProgram } from "#testing/program.ts";
import { Inspector } from "./support/inspector.ts";
import { judge } from "./support/judge.ts";

const HOST_COUNT = 10_000;
const ROUNDS = 20;
const TIME_LIMIT = 4;
const MEMORY_LIMIT = 2;

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const hosts = Array.from({ length: HOST_COUNT }, (_, number) => ({
  ...new Host({
    local_id: number,
    id: number,
    address: `host-${number}.example`,
    label: `host-${number}`,
    tags: ["production"],
    ssh_config: { port: 2200, identity: { username: `user-${number}`, password: `password-${number}` } },
  }),
}));
const action = { ...updateEntities({ hosts }), meta: { windowId: backgroundProcessId, scope: "local" } };
const bytes = encode(action);

collectGarbage();
const heapBefore = process.memoryUsage().heapUsed;
const decoded = decode(bytes);
collectGarbage();
const decodedBytes = process.memoryUsage().heapUsed - heapBefore;
if (!decoded) throw new Error("Nothing was read.");

const finalTasks: (() => unknown)[] = [];
const program = await startProgram({ after: (task: () => unknown) => finalTasks.push(task) } as never, {
  // The inspector finds an object by the module of its class, which a bundle doesn't have.
  env: { NODE_OPTIONS: "--inspect-port=0", VELLMAR_BUNDLES: "" },
});
const pages = [await program.window(3)];
for (const id of [4, 5]) {
  await program.startAgain(["--new-window"]);
  pages.push(await program.window(id));
}

/** The time at which the window's state has the hosts with this label. */
const arrival = (page: Page, label: string) =>
  page.evaluate(
    (expected) =>
      new Promise<number>((resolve) => {
        const { store } = storeForUi;
        const stop = store.subscribe(() => {
          if (store.getState().entities.hosts[0]?.label !== expected) return;
          stop();
          resolve(performance.timeOrigin + performance.now());
        });
      }),
    label,
  );

const main = await Inspector.attach(program, program.process.pid!);
const background = await Inspector.attach(program, findBackgroundProcess(program.process.pid!));
finalTasks.unshift(
  () => main.close(),
  () => background.close(),
);
const linkPath = join(import.meta.dirname, "../shared/link/link.ts");
const codecPath = join(import.meta.dirname, "../shared/codec/codec.ts");
const backgroundLink = await background.findInstance(linkPath, "Link");
await background.call(
  backgroundLink,
  "function (json) { this.sent = JSON.parse(json); }",
  JSON.stringify(action),
);

/** Resolves to the time at which the background process began to send. */
async function sendFromBackground(label: string): Promise<number> {
  const send = `function (label) {
    this.sent.payload.hosts[0].label = label;
    const startedAt = performance.timeOrigin + performance.now();
    this.emit("${ACTION_CHANNEL}", this.sent);
    return startedAt;
  }`;
  return (await background.call(backgroundLink, send, label)).value as number;
}

/** Measured in the sending process, whose codec has already seen many messages; a fresh one would be faster. */
async function writeAndRead(): Promise<number> {
  const run = `function (codecPath) {
    const { decode, encode } = process.getBuiltinModule("module").createRequire(codecPath)(codecPath);
    const startedAt = performance.now();
    decode(encode(this.sent));
    return performance.now() - startedAt;
  }`;
  return (await background.call(backgroundLink, run, codecPath)).value as number;
}

const heapBeforeHosts = await main.heapUsed();
// The fastest round counts, since other load can only slow a round down. Both kinds alternate, so that they see the
// same machine load.
let writingAndReading = Number.POSITIVE_INFINITY;
let reachingAll = Number.POSITIVE_INFINITY;
for (let round = 0; round < ROUNDS; round++) {
  writingAndReading = Math.min(writingAndReading, await writeAndRead());

  const label = `round ${round}`;
  const arrivals = pages.map((page) => arrival(page, label));
  // Once a window has answered a later call, its listener is in place.
  await Promise.all(pages.map((page) => page.evaluate(() => {})));
  const sendingStart = await sendFromBackground(label);
  reachingAll = Math.min(reachingAll, Math.max(...(await Promise.all(arrivals))) - sendingStart);
}
const heapGrowth = (await main.heapUsed()) - heapBeforeHosts;

for (const task of finalTasks) await task();

judge(
  "time until three windows have it, against writing and reading it once",
  [reachingAll, writingAndReading],
  TIME_LIMIT,
);
judge(
  "memory that main needs for it, against the data alone",
  [heapGrowth / 1e6, decodedBytes / 1e6],
  MEMORY_LIMIT,
  "MB",
);

function findBackgroundProcess(programId: number): number {
  const children = readFileSync(`/proc/${programId}/task/${programId}/children`, "utf8").trim().split(" ");
  const isBackground = (id: string) =>
    readFileSync(`/proc/${id}/cmdline`, "utf8").includes("start-background");
  return Number(children.find(isBackground));
}
