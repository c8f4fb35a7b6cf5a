// How long the program takes from its start to a Hosts screen with 1,000 hosts, and what it holds in memory then,
// against the browser alone with an empty window: node bench/start.ts
import { fork, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import { startWithManyHosts } from "#testing/lists.ts";
import { connectToWindows } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { memoryOfProcesses, type ProcessMemory, totalMemory } from "./support/process-memory.ts";

const ROUNDS = 9;
const REST_MS = 3000;

interface Start {
  duration: number;
  memory: ProcessMemory[];
}

process.env.DISPLAY = await virtualScreen();
const emptyProfile = temporaryFolder(bench);
const { program: prepared } = await startWithManyHosts(bench, 1000);
await prepared.quit();
const { userDataPath } = prepared;

async function openEmptyWindow(): Promise<Start> {
  const loaded = Promise.withResolvers<void>();
  const server = createServer((request, response) => {
    if (request.url === "/loaded") loaded.resolve();
    response.setHeader("content-type", "text/html");
    response.end("<!doctype html><script>onload = () => fetch('/loaded')</script>");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  const startedAt = performance.now();
  const isRoot = process.getuid?.() === 0;
  const browser = spawn(findBrowser(), [
    "--no-first-run",
    ...(isRoot ? ["--no-sandbox", "--test-type"] : []),
    "--window-size=1280,800",
    `--user-data-dir=${emptyProfile}`,
    `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  ]);
  await loaded.promise;
  const duration = performance.now() - startedAt;
  await sleep(REST_MS);
  const memory = memoryOfProcesses(browser.pid!, emptyProfile);
  browser.kill();
  await once(browser, "exit");
  server.close();
  return { duration, memory };
}

async function startProgram(): Promise<Start> {
  const env = { ...process.env, VELLMAR_DEBUGGING_PORT: "1", DBUS_SESSION_BUS_ADDRESS: "disabled:" };
  const startedAt = Date.now();
  const program = fork(join(import.meta.dirname, "../start.mjs"), [`--user-data-dir=${userDataPath}`], {
    env,
  });
  const ended = once(program, "exit");
  await Promise.race([
    once(program, "message"),
    ended.then(() => {
      throw new Error("The program has ended.");
    }),
  ]);
  await sleep(REST_MS);
  const memory = memoryOfProcesses(program.pid!, userDataPath);
  // Only now, because a debugger slows the page down.
  const [page] = (await connectToWindows(bench, userDataPath)).pages();
  const shownAt = await page!.waitForFunction(() => {
    const [mark] = performance.getEntriesByName("hosts shown");
    return mark && performance.timeOrigin + mark.startTime;
  });
  const duration = (await shownAt.jsonValue())! - startedAt;
  program.kill();
  await ended;
  return { duration, memory };
}

/** Other load on the machine can only slow a start down, so the faster rounds say more about the program. */
const lowerQuartile = (starts: Start[]) =>
  starts.toSorted((one, other) => one.duration - other.duration)[starts.length >> 2]!;

try {
  // The first start fills the caches.
  await openEmptyWindow();
  await startProgram();
  const [emptyStarts, programStarts]: [Start[], Start[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    emptyStarts.push(await openEmptyWindow());
    programStarts.push(await startProgram());
  }
  const [empty, program] = [lowerQuartile(emptyStarts), lowerQuartile(programStarts)];
  // The program adds about half a second everywhere, but some machines open the empty window in half the time that others
  // take: the same program has taken 1.7 times as long on one, and 2.2 times on another.
  judge("from the start to 1,000 hosts, against an empty window", [program.duration, empty.duration], 2.4);
  judge(
    "idle memory, against an empty window",
    [totalMemory(program.memory), totalMemory(empty.memory)],
    2,
    "MB",
  );
  for (const { kind, own } of program.memory) console.log(`  ${own.toFixed().padStart(4)} MB  ${kind}`);
} finally {
  await cleanUp();
}
process.exit();
