/*
 * Checks when a host key question is answered without the user. The first test goes through
 * settleHostKey with a fingerprint in local storage and no known host records; the second asks
 * isKeyRecorded directly about one record at a time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { type HostKeyQuestion, isKeyRecorded, settleHostKey } from "./settle-host-key.ts";

test("a fingerprint from before known hosts were records admits only its own key, at its own address", (t) => {
  useTestEnvironment(t);
  LocalStorage.setAllKnownHosts({ "[web]:2222": "trusted" });
  // Returns whether the question was settled, followed by what the callback received: [false]
  // means left to the user with no answer given, [true, true] means settled and accepted.
  const settle = (port: number, fingerprint: string) => {
    const answers: boolean[] = [];
    const callback = (isAccepted: boolean) => answers.push(isAccepted);
    const data: HostKeyQuestion = {
      config: { host: "web", port },
      checkResult: "notfound",
      fingerprint,
      pubKey: "ssh-ed25519 AAAA",
      keyType: "ssh-ed25519",
      callback,
    };
    const connection = new Connection({ protocol: "ssh" });
    const context = { connection, knownHosts: [], canEditHost: true, dispatch() {} };
    const outcome = settleHostKey(data, context);
    return [outcome !== undefined, ...answers];
  };
  // These two must run before the accepted case, because accepting removes the stored fingerprint.
  // The first has the wrong fingerprint, the second the right one on port 22 instead of 2222.
  assert.deepEqual([settle(2222, "another"), settle(22, "trusted")], [[false], [false]]);
  assert.deepEqual(settle(2222, "trusted"), [true, true]);
});

test("a record settles a question about the same key and address, in a vault where it counts", () => {
  const hostnames = "[web]:2222";
  const key = "ssh-ed25519 AAAA";
  const team = { is_shared: true, encrypted_with: 7 };
  // The host is in the vault with key 7. A record without a vault counts for it too, one encrypted
  // with 8 does not, and a marker rules out even an exact match.
  const cases: [record: Partial<KnownHost>, isSettled: boolean][] = [
    [{ hostnames, key }, true],
    [{ hostnames, key, ...team }, true],
    [{ hostnames, key, is_shared: true, encrypted_with: 8 }, false],
    [{ hostnames, key: "ssh-ed25519 BBBB" }, false],
    [{ hostnames: "web", key }, false],
    [{ hostnames, key, marker: "@revoked" }, false],
  ];
  for (const [record, isSettled] of cases) {
    const server = { config: { host: "web", port: 2222 }, fingerprint: "", keyType: "ssh-ed25519" };
    const question = { ...server, checkResult: "notfound", pubKey: key, callback() {} } as const;
    assert.equal(isKeyRecorded(question, team, [new KnownHost(record)]), isSettled, JSON.stringify(record));
  }
});
