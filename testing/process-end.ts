import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";

/** Settles when a process that is no child of the test has ended; what nobody has reaped counts as ended. */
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
