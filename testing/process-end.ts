import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";

/** Resolves when a process that is not a child of the test has exited; a zombie counts as exited. */
export async function processEnd(pid: number): Promise<void> {
  while (isRunning(pid)) await delay(20);
}

function isRunning(pid: number): boolean {
  try {
    return !/^State:\tZ/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
}
