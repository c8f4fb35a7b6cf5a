import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { rememberHostKey } from "#shared/connecting/met-host-keys.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { Host } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { type HostKeyQuestion, isKeyRecorded, settleHostKey, waysToAccept } from "./settle-host-key.ts";

test("a fingerprint from before known hosts were records admits only its own key, at its own address", (t) => {
  useTestEnvironment(t);
  LocalStorage.setAllKnownHosts({ "[web]:2222": "trusted" });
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
  assert.deepEqual([settle(2222, "another"), settle(22, "trusted")], [[false], [false]]);
  assert.deepEqual(settle(2222, "trusted"), [true, true]);
});

test("a record settles a question about the same key and address, in a vault where it counts", () => {
  const hostnames = "[web]:2222";
  const key = "ssh-ed25519 AAAA";
  const team = { is_shared: true, encrypted_with: 7 };
  const cases: [checkResult: "notfound" | "mismatch", record: Partial<KnownHost>, isSettled: boolean][] = [
    ["notfound", { hostnames, key }, true],
    ["mismatch", { hostnames, key }, true],
    ["notfound", { hostnames, key, ...team }, true],
    ["mismatch", { hostnames, key, ...team }, false],
    ["notfound", { hostnames, key, is_shared: true, encrypted_with: 8 }, false],
    ["notfound", { hostnames, key: "ssh-ed25519 BBBB" }, false],
    ["notfound", { hostnames: "web", key }, false],
    ["notfound", { hostnames, key, marker: "@revoked" }, false],
  ];
  for (const [checkResult, record, isSettled] of cases) {
    const server = { config: { host: "web", port: 2222 }, fingerprint: "", keyType: "ssh-ed25519" };
    const question = { ...server, checkResult, pubKey: key, callback() {} };
    const isRecorded = isKeyRecorded(question, new Host(team), [new KnownHost(record)]);
    assert.equal(isRecorded, isSettled, JSON.stringify([checkResult, record]));
  }
});

test("a vault's record settles no question about a key that the user's own login has not met", () => {
  const team = { is_shared: true, encrypted_with: 7 };
  const [former, key] = ["ssh-ed25519 AAAA", "ssh-ed25519 BBBB"];
  const host = new Host({ ...team, id: 1 });
  const isSettled = () => {
    const server = { config: { host: "web", port: 22 }, fingerprint: "", keyType: "ssh-ed25519" };
    const question = { ...server, checkResult: "notfound", pubKey: key, callback() {} } as const;
    return isKeyRecorded(question, host, [new KnownHost({ hostnames: "web", key, ...team })]);
  };
  const outcomes = [former, key].map((met) => {
    rememberHostKey(host, met);
    return isSettled();
  });
  assert.deepEqual(outcomes, [false, true]);
});

test("a key that the vault has already is accepted without another record, and replaces none", () => {
  const team = { is_shared: true, encrypted_with: 7 };
  const [met, other, strange] = ["ssh-ed25519 AAAA", "ssh-ed25519 BBBB", "ssh-ed25519 CCCC"] as const;
  const host = new Host({ ...team, id: 2 });
  rememberHostKey(host, met);
  const vault = [met, other].map((key) => new KnownHost({ hostnames: "web", key, ...team }));
  const own = (hostnames: string) => new KnownHost({ hostnames, key: met });
  const cases: [pubKey: string, own: KnownHost[], canReplace: boolean, recorded: string[]][] = [
    [other, [], false, []],
    [other, [own("elsewhere")], false, []],
    [strange, [], true, ["ADD_KNOWN_HOST", "REPLACE_KNOWN_HOST"]],
    // The user's own known hosts outweigh the vault's, and would have the same question asked for ever.
    [other, [own("web")], false, ["ADD_KNOWN_HOST", "REPLACE_KNOWN_HOST"]],
    [other, [own("|1|c2FsdA==|aGFzaA==")], false, ["ADD_KNOWN_HOST", "REPLACE_KNOWN_HOST"]],
  ];
  for (const [pubKey, ownKnownHosts, canReplace, recorded] of cases) {
    const actions: string[] = [];
    const answers: boolean[] = [];
    const server = { config: { host: "web", port: 22 }, fingerprint: "", keyType: "ssh-ed25519" };
    const callback = (isAccepted: boolean) => answers.push(isAccepted);
    const ways = waysToAccept(
      { ...server, checkResult: "mismatch", pubKey, callback },
      {
        connection: new Connection({ protocol: "ssh", host }),
        knownHosts: [...vault, ...ownKnownHosts],
        canEditHost: true,
        dispatch: ({ type }) => actions.push(type),
      },
    );
    ways.add();
    ways.replace();
    assert.deepEqual([ways.canReplace, actions, answers], [canReplace, recorded, [true, true]]);
  }
});
