// How long the program takes from its start to a window that can be used, against the browser alone opening an
// empty one, and what it holds in memory then: node bench/start.ts
import { fork, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";
import { markAsWelcomed } from "#testing/welcomed-profile.ts";

const ROUNDS = 9;
/** The most that the program may take, as a multiple of the empty window. */
const LIMIT = 2;

const folder = mkdtempSync(join(tmpdir(), "v-"));
markAsWelcomed(join(folder, "program"));
process.env.DISPLAY = await virtualScreen();

async function openEmptyWindow(): Promise<number> {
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
    `--user-data-dir=${join(folder, "empty")}`,
    `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  ]);
  await loaded.promise;
  const duration = performance.now() - startedAt;
  browser.kill();
  await once(browser, "exit");
  server.close();
  return duration;
}

async function startProgram(whenReady = async (_id: number) => {}): Promise<number> {
  const startedAt = performance.now();
  const program = fork(join(import.meta.dirname, "../start.mjs"), [
    `--user-data-dir=${join(folder, "program")}`,
  ]);
  const ended = once(program, "exit");
  await Promise.race([
    once(program, "message"),
    ended.then(() => {
      throw new Error("The program has ended.");
    }),
  ]);
  const duration = performance.now() - startedAt;
  await whenReady(program.pid!);
  program.kill();
  await ended;
  return duration;
}

/** Prints each process's memory, with shared pages counted proportionally. */
async function printMemory(programId: number): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, 3000));
  let sum = 0;
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, "utf8").replaceAll("\0", " ");
      const parent = Number(readFileSync(`/proc/${id}/stat`, "utf8").split(") ").at(-1)!.split(" ")[1]);
      const isOurs = [Number(id), parent].includes(programId) || command.includes(join(folder, "program"));
      const kilobytes =
        isOurs && /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, "utf8"))?.[1];
      if (!kilobytes) continue;
      sum += Number(kilobytes);
      const kind = /--type=[\w-]+|[\w-]+\.(ts|m?js)/.exec(command)?.[0] ?? "browser";
      console.log(`  ${String(Math.round(Number(kilobytes) / 1024)).padStart(4)} MB  ${kind}`);
    } catch {
      // The process has exited meanwhile.
    }
  }
  console.log(`  ${String(Math.round(sum / 1024)).padStart(4)} MB  in all`);
}

/** Other load on the machine can only slow a start down, so the faster rounds say more about the program. */
const lowerQuartile = (values: number[]) => values.sort((one, other) => one - other)[values.length >> 2]!;

try {
  // The first start builds pages and caches.
  await openEmptyWindow();
  await startProgram();
  const empty: number[] = [];
  const program: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    empty.push(await openEmptyWindow());
    program.push(await startProgram());
  }
  const ratio = lowerQuartile(program) / lowerQuartile(empty);
  console.log(
    `empty window ${lowerQuartile(empty).toFixed()} ms, program ${lowerQuartile(program).toFixed()} ms`,
  );
  console.log(`ratio ${ratio.toFixed(2)}, at most ${LIMIT}`);
  console.log("idle memory:");
  await startProgram(printMemory);
  process.exitCode = ratio > LIMIT ? 1 : 0;
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
