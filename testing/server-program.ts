import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface, type Interface } from "node:readline";
import type { TestContext } from "node:test";
import { endWithTests } from "./end-with-tests.ts";

interface ServerProgram {
  process: ChildProcess;
  /** Every line that the server has written to its error output. */
  log: string[];
  lines: Interface;
}

/**
 * Starts a server that ends with the test, and waits for the line that says that it is ready. It gets only
 * `environment`, if that is given.
 */
export async function startServerProgram(
  test: TestContext,
  [command, ...args]: string[],
  isReady: (line: string) => boolean,
  environment?: Record<string, string>,
): Promise<ServerProgram> {
  const server = spawn(command!, args, { stdio: ["ignore", "ignore", "pipe"], env: environment });
  endWithTests(server);
  test.after(() => server.kill());
  const log: string[] = [];
  const lines = createInterface(server.stderr);
  await new Promise<void>((resolve, reject) => {
    lines.on("line", (line) => {
      log.push(line);
      if (isReady(line)) resolve();
    });
    void once(server, "exit").then(
      () => reject(new Error(`${command} has ended: ${log.join("\n")}`)),
      reject,
    );
  });
  return { process: server, log, lines };
}

/**
 * Root may read and write whatever it likes. A server that is started with this in front obeys the modes of files and
 * folders, as it does for everybody else.
 */
export const obeyingModes =
  process.getuid?.() === 0 ? ["setpriv", "--bounding-set", "-dac_override,-dac_read_search"] : [];
