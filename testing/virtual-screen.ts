import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import type { Socket } from "node:net";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { endWithTests } from "./end-with-tests.ts";

let screen: Promise<string> | undefined;

/** The `DISPLAY` name of a virtual screen. Each test process has one, which ends with it. */
export function virtualScreen(): Promise<string> {
  screen ??= start();
  return screen;
}

async function start(): Promise<string> {
  // Pick our own number, because an exiting server may remove the socket of the next one with the same number. The
  // server signals on file descriptor 3 when it is ready.
  const server = spawn(
    "Xvfb",
    [`:${process.pid}`, "-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp", "-noreset"],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    },
  );
  endWithTests(server).unref();
  const output = server.stdio[3] as Socket;
  // The server writes the number and the line end separately; closing the stream in between would kill it.
  const lines = createInterface(output);
  const [number] = await Promise.race([
    once(lines, "line"),
    once(server, "exit").then(() => {
      throw new Error("Xvfb has ended.");
    }),
  ]);
  output.destroy();
  const display = `:${number}`;
  // A window that opens under the screen's own pointer makes the browser report a move there. Within a test's click, that
  // would begin a drag.
  await promisify(execFile)("xdotool", ["mousemove", "1599", "999"], {
    env: { ...process.env, DISPLAY: display },
  }).catch(() => {});
  return display;
}
