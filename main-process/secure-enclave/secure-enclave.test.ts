/*
 * Starts the whole program with the preload script in its Node processes, collects the marked
 * reports from the output and compares them with the expected course of events.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { REPORT_MARK } from "./secure-enclave.preload.ts";

test("two processes share the enclave of the main process: one signature at a time, in order", async (t) => {
  const preload = `--import=${new URL("secure-enclave.preload.ts", import.meta.url)}`;
  const program = await startProgram(t, { env: { NODE_OPTIONS: preload } });
  const reports = () =>
    program
      .output()
      .split("\n")
      .filter((line) => line.startsWith(REPORT_MARK))
      .map((line): unknown[] => JSON.parse(line.slice(REPORT_MARK.length)));
  const signings = () => reports().filter(([what]) => String(what).includes("sign"));
  // A repeated name keeps only its last facts, which is why the signings are compared separately
  // as a list.
  const others = () => Object.fromEntries(reports().map(([what, ...facts]) => [what, facts]));
  // These are the last reports of the background process and the FIDO process. Either can come
  // first, so the loop waits for both.
  while (!("misuse" in others() && "second" in others())) await once(program.process.stdout!, "data");

  // Strict pairs show that no signature begins before the previous one ends.
  assert.deepEqual(signings(), [
    ["signs", "first"],
    ["has signed", "first"],
    ["signs", "second"],
    ["has signed", "second"],
  ]);
  const { signs, "has signed": _, ...facts } = others();
  assert.deepEqual(facts, {
    cancels: [false, true],
    first: [true],
    second: [true],
    third: ["Cancelled"],
    removed: [true, false, []],
    "lost key": ["There is no such key in the Secure Enclave."],
    misuse: ["API Misuse"],
  });
});
