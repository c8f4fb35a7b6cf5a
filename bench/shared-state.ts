// How fast and how lean a large change reaches the state of three windows, against writing and reading the same
// data once: node bench/shared-state.ts
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Page } from "playwright-core";
import { decode, encode } from "#shared/codec/codec.ts";
import { Host } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { startProgram } from "#testing/program.ts";

const HOST_COUNT = 10_000;
const ROUNDS = 7;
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
const action = updateEntities({ hosts });

/** Milliseconds of the fastest round: whatever else the machine does can only add to it. */
async function fastest(work: () => Promise<number> | number): Promise<number> {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) best = Math.min(best, await work());
  return best;
}

const writingAndReading = await fastest(() => {
  const startedAt = performance.now();
  decode(encode(action));
  return performance.now() - startedAt;
});

const bytes = encode(action);
collectGarbage();
const heapBefore = process.memoryUsage().heapUsed;
const decoded = decode(bytes);
collectGarbage();
const decodedBytes = process.memoryUsage().heapUsed - heapBefore;
if (!decoded) throw new Error("Nothing was read.");

const finalTasks: (() => unknown)[] = [];
const program = await startProgram({ after: (task: () => unknown) => finalTasks.push(task) } as never, {
  env: { NODE_OPTIONS: "--inspect-port=0" },
});
const pages = [await program.window(3)];
for (const id of [4, 5]) {
  await program.startAgain(["--new-window"]);
  pages.push(await program.window(id));
}
const mainHeap = await inspectHeap();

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

// The first window holds the data, so that sending it is all that is measured.
await pages[0]!.evaluate((sent) => void Object.assign(globalThis, { sent }), action);
let round = 0;
const heapBeforeHosts = await mainHeap();
const reachingAll = await fastest(async () => {
  const label = `round ${round++}`;
  const arrivals = pages.map((page) => arrival(page, label));
  const startedAt = await pages[0]!.evaluate((name) => {
    const { sent } = globalThis as unknown as { sent: typeof action };
    sent.payload.hosts![0]!.label = name;
    const start = performance.timeOrigin + performance.now();
    storeForUi.store.dispatch(sent);
    return start;
  }, label);
  return Math.max(...(await Promise.all(arrivals))) - startedAt;
});
const heapGrowth = (await mainHeap()) - heapBeforeHosts;

for (const task of finalTasks) await task();

const report = (what: string, ratio: number, limit: number) => {
  console.log(`${what}: ${ratio.toFixed(2)} (at most ${limit})`);
  if (ratio > limit) process.exitCode = 1;
};
console.log(
  `${(bytes.length / 1e6).toFixed(1)} MB; ${writingAndReading.toFixed(0)} ms, ${reachingAll.toFixed(0)} ms`,
);
report(
  "time until three windows have it, against writing and reading it once",
  reachingAll / writingAndReading,
  TIME_LIMIT,
);
report("memory that main needs for it, against the data alone", heapGrowth / decodedBytes, MEMORY_LIMIT);

/** Asks the program's main process for its heap, after a collection of garbage. */
async function inspectHeap(): Promise<() => Promise<number>> {
  program.process.kill("SIGUSR1");
  let address: string | undefined;
  while (!address) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    address = /ws:\/\/\S+/.exec(program.output())?.[0];
  }
  const socket = new WebSocket(address);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  finalTasks.unshift(() => socket.close());
  let lastId = 0;
  const ask = (method: string) =>
    new Promise<{ usedSize: number }>((resolve) => {
      const id = ++lastId;
      const listen = ({ data }: MessageEvent<string>) => {
        const message = JSON.parse(data);
        if (message.id !== id) return;
        socket.removeEventListener("message", listen);
        resolve(message.result);
      };
      socket.addEventListener("message", listen);
      socket.send(JSON.stringify({ id, method }));
    });
  return async () => {
    await ask("HeapProfiler.collectGarbage");
    return (await ask("Runtime.getHeapUsage")).usedSize;
  };
}
