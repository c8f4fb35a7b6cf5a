import assert from "node:assert/strict";
import { test } from "node:test";
import { PendingSaves } from "./pending-saves.ts";

test("only answers that have proved right are saved, one after the other", async () => {
  type Step = [subject: "details" | "passphrase" | "credential", name: string] | (() => void);
  const saves = new PendingSaves();
  const refuse = () => saves.judge("host", "refused");
  const accept = () => saves.judge("host", "accepted");
  const cases: [steps: Step[], saved: string][] = [
    [[["credential", "typo"], refuse, ["credential", "password"], accept], "password"],
    [[["credential", "password"], accept, ["credential", "old code"], refuse], "password"],
    [[["details", "name"], ["credential", "typo"], refuse], "name"],
    [[["credential", "key"], ["passphrase", "typo"], () => saves.drop("passphrase"), accept], "key"],
    [[["details", "name"], ["credential", "password"], accept, () => saves.drop()], ""],
  ];
  for (const [steps, expected] of cases) {
    const saved: string[] = [];
    let isBusy = false;
    for (const step of steps) {
      if (typeof step === "function") {
        step();
        continue;
      }
      saves.add("host", step[0], async () => {
        assert.ok(!isBusy);
        isBusy = true;
        await new Promise((resolve) => setImmediate(resolve));
        isBusy = false;
        saved.push(step[1]);
      });
    }
    assert.deepEqual(saved, []);
    saves.judge("host", "logged in");
    for (let turn = 0; turn < 5; turn++) await new Promise((resolve) => setImmediate(resolve));
    assert.equal(saved.join(), expected);
  }
});

test("a hop that lets the user in says nothing of what was answered for the host behind it", async () => {
  const saves = new PendingSaves();
  const saved: string[] = [];
  for (const name of ["host", "hop"]) saves.add(name, "details", async () => saved.push(name));
  saves.judge("hop", "logged in");
  assert.deepEqual(saved, ["hop"]);
  saves.judge("host", "logged in");
  assert.deepEqual(saved, ["hop", "host"]);
});
