/*
 * Runs a service process whose clients can request a flood of chunks or a report to the main
 * process.
 */
import type { Link } from "#shared/link/link.ts";
import { runUtilityProcess } from "../../../utilities-process/utility-process.ts";

/** Sends numbered chunks as fast as the client takes them, and reports the largest backlog. */
async function flood(client: Link, { count, size }: { count: number; size: number }): Promise<number> {
  let mostWaiting = 0;
  for (let index = 0; index < count; index++) {
    const bytes = new Uint8Array(size);
    // The number takes the first four bytes, so `size` must be at least 4.
    new DataView(bytes.buffer).setUint32(0, index);
    client.emit("chunk", bytes);
    // Measured before the wait, so the chunk just sent can count.
    mostWaiting = Math.max(mostWaiting, client.unhandledBytes);
    await client.drained();
  }
  return mostWaiting;
}

await runUtilityProcess(async (main) => async (client) => {
  client.provide("test", {
    flood: (size: { count: number; size: number }) => flood(client, size),
    report: () => main.emit("exec-analytics", { type: "EXEC_CHANNEL_OPEN_FAILED", softwareVersion: "S" }),
  });
  await client.closed;
});
