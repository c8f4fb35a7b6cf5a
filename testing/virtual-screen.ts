import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Socket } from "node:net";
import { createInterface } from "node:readline";
import { endWithTests } from "./end-with-tests.ts";

let screen: Promise<string> | undefined;

/** The name, for `DISPLAY`, of a screen that nobody sees. Each test process has one, which ends with it. */
export function virtualScreen(): Promise<string> {
  screen ??= start();
  return screen;
}

async function start(): Promise<string> {
  // A number of our own: a server that ends may take the socket of the next one with the same number along.
  // Ours tells on the fourth stream when it is ready.
  const server = spawn(
    "Xvfb",
    [`:${process.pid}`, "-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp", "-noreset"],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    },
  );
  endWithTests(server).unref();
  const output = server.stdio[3] as Socket;
  // It writes the number and the end of its line apart; closing the stream between the two would kill it.
  const lines = createInterface(output);
  const [number] = await Promise.race([
    once(lines, "line"),
    once(server, "exit").then(() => {
      throw new Error("Xvfb has ended.");
    }),
  ]);
  output.destroy();
  return `:${number}`;
}
