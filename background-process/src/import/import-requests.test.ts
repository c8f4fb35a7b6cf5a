import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type ImportFailure, type ImportRequest, importEntities } from "#shared/actions/entities.ts";
import { parseImportSource } from "#shared/actions/import.ts";
import { noImportCounts } from "#shared/import/import-counts.ts";
import { type RawEntities, type RawHost, rawEntitiesOf } from "#shared/import/raw-entities.ts";
import { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE } from "#shared/records/vault.ts";
import { patchEntities } from "#shared/state/entities.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { writeFiles } from "#testing/import-files.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { serveImportRequests } from "./import-requests.ts";

const host = (label: string, fields: Partial<RawHost> = {}): RawHost => ({
  label,
  address: `${label}.example`,
  identity: { is_visible: false },
  sshConfig: {},
  pfRules: [],
  hostChain: [],
  ...fields,
});
const rule = {
  pf_type: "Dynamic Rule",
  local_port: 1080,
  remote_port: 0,
  hostname: "",
  host_label: "",
} as const;

async function start(t: TestContext) {
  const homePath = temporaryFolder(t);
  useTestEnvironment(t, { homePath });
  const background = await startRecordRequests(t, serveImportRequests);
  const importTree = (tree: Partial<RawEntities>, place: Partial<ImportRequest> = {}) =>
    background.ask(importEntities, {
      wizardID: "w",
      entities: rawEntitiesOf(tree),
      group: null,
      targetState: PERSONAL_VAULT_TARGET_STATE,
      ...place,
    });
  const shown = () => background.getState().entities;
  const shownHost = (name: string) => shown().hosts.find(({ label }) => label === name)!;
  return { ...background, homePath, importTree, shown, shownHost };
}

test("a key is stored once, whichever group, path or earlier import brings it", async (t) => {
  const { store, homePath, importTree, shown, shownHost } = await start(t);
  const [own, fresh] = [makeSshKey(t, "ed25519"), makeSshKey(t, "ed25519", "-N", "secret")];
  await store.setSshKey(new SshKey({ label: "mine", private_key: `\n${own.privateKey}` }));
  writeFiles(homePath, {
    fresh: fresh.privateKey,
    copy: fresh.privateKey,
    large: own.privateKey + " ".repeat(2 ** 20),
    phrase: "x",
  });
  for (const [name, phrase] of [
    ["open.ppk", "/dev/null"],
    ["closed.ppk", join(homePath, "phrase")],
  ] as const)
    execFileSync("puttygen", ["-q", "-t", "ecdsa", "-o", join(homePath, name), "--new-passphrase", phrase]);
  execFileSync("mkfifo", [join(homePath, "pipe")]);
  const withKey = (path: string, fields = {}) => host(path, { identityFile: { path }, ...fields });
  const tree = {
    hosts: [
      ...["~/fresh", own.file, "open.ppk", "closed.ppk", "pipe", "large", "missing", `${fresh.file}.pub`].map(
        (path) => withKey(path),
      ),
      withKey("copy", { sshConfig: undefined, telnetConfig: {} }),
    ],
    groups: [
      {
        label: "group",
        groups: [],
        hosts: [
          withKey("%d/copy"),
          host("carried", { identityFile: { path: "C:\\id", content: own.privateKey } }),
        ],
      },
    ],
    keyPaths: [{ path: fresh.file }, { path: makeSshKey(t, "ecdsa").file }],
  };
  const counts = {
    numberOfHosts: 11,
    numberOfGroups: 1,
    numberOfIgnoredKeys: 6,
    numberOfUnreadableKeyFiles: 5,
  };
  assert.deepEqual(await importTree(tree), {
    ...noImportCounts(),
    ...counts,
    numberOfKeys: 2,
    numberOfLooseKeys: 1,
  });
  const keyOf = (label: string) => shownHost(label).ssh_config?.identity?.ssh_key?.label;
  assert.deepEqual(["~/fresh", "%d/copy", own.file, "carried", "pipe"].map(keyOf), [
    "fresh",
    "fresh",
    "mine",
    "mine",
    undefined,
  ]);
  assert.deepEqual(await importTree(tree), { ...noImportCounts(), ...counts });
  assert.equal(shown().sshKeys.length, 4);
});

test("hosts get their own rules, chains, tags and logins, and the windows hear of it once", async (t) => {
  const { store, importTree, shown, shownHost, actions } = await start(t);
  const shared = { is_visible: true, label: "admin", username: "root" };
  const closed = { value: "00ff", encoding: "hex", decryptionAlgorithm: "SecureCRT" } as const;
  const [trusted, added] = ["old", "new"].map(
    (hostnames) => new KnownHost({ hostnames, key: "ssh-ed25519 AAAA" }),
  );
  await store.setKnownHost(new KnownHost({ ...trusted, key: "ssh-ed25519 BBBB" }));
  const counts = await importTree({
    hosts: [
      host("web", {
        pfRules: [rule],
        hostChain: ["gate", "bare.example"],
        tags: ["kept", "dropped"],
        identity: shared,
      }),
      host("gate", { identity: { is_visible: false, username: "ann", password: closed } }),
      host("gate", { address: "namesake" }),
      host("web", { address: "namesake" }),
      host("", { address: "bare.example" }),
    ],
    groups: [
      { label: "group", groups: [], hosts: [host("lost", { hostChain: ["gate"], identity: { ...shared } })] },
    ],
    tags: ["kept"],
    snippets: [{ label: "list", script: "ls" }],
    knownHosts: [trusted!, added!],
  });
  const saved = {
    numberOfHosts: 6,
    numberOfGroups: 1,
    numberOfPFRules: 1,
    numberOfSnippets: 1,
    numberOfKnownHosts: 1,
  };
  assert.deepEqual(counts, {
    ...noImportCounts(),
    ...saved,
    numberOfClosedPasswords: 1,
    numberOfFailedChains: 1,
  });
  const { ssh_config: settings, tags } = shownHost("web");
  assert.deepEqual(
    settings?.host_chain?.hosts_chain.map(({ address }) => address),
    ["gate.example", "bare.example"],
  );
  assert.equal(shown().portForwardingRules[0]?.host.address, "web.example");
  assert.deepEqual(tags, ["kept"]);
  assert.equal(shownHost("lost").ssh_config?.identity?.local_id, settings?.identity?.local_id);
  const { username, password } = shownHost("gate").ssh_config!.identity!;
  assert.deepEqual([username, password], ["ann", null]);
  assert.deepEqual(
    shown().knownHosts.map(({ key }) => key),
    ["ssh-ed25519 BBBB", "ssh-ed25519 AAAA"],
  );
  assert.equal(actions.filter(patchEntities.match).length, 1);
});

test("a host or rule that fails is counted, and any other failure tells what was saved", async (t) => {
  const { store, importTree, shown } = await start(t);
  const fail = () => Promise.reject(new Error("The disk is full."));
  const { setHost } = store;
  t.mock.method(store, "setHost", (record: Host) =>
    record.label === "bad" ? fail() : setHost.call(store, record),
  );
  t.mock.method(store, "setPortForwardingRule", fail);
  t.mock.method(store, "setGroup", fail);
  const hosts = [host("bad", { pfRules: [rule] }), host("good", { pfRules: [rule], hostChain: ["bad"] })];
  const counts = {
    ...noImportCounts(),
    numberOfHosts: 1,
    numberOfFailedHosts: 1,
    numberOfFailedPFRules: 2,
    numberOfFailedChains: 1,
  };
  assert.deepEqual(await importTree({ hosts }), counts);

  await assert.rejects(
    importTree({ hosts, groups: [{ label: "group", groups: [], hosts }] }),
    (failure: ImportFailure) => {
      assert.deepEqual([failure.message, failure.saved], ["The disk is full.", counts]);
      return true;
    },
  );
  assert.equal(shown().hosts.length, 2);
});

test("an import stays out of a team's vault, and takes nothing from it", async (t) => {
  const { store, importTree, shown, shownHost } = await start(t);
  const team = { is_shared: true, encrypted_with: 3 };
  const [teamGroup, removed] = [new Group({ label: "team", ...team }), new Group({ label: "removed" })];
  for (const group of [teamGroup, removed]) await store.setGroup(group);
  await store.deleteGroup(removed);
  const key = makeSshKey(t, "ed25519");
  await store.setSshKey(new SshKey({ label: "team's", private_key: key.privateKey, ...team }));
  const hosts = [host("web", { identityFile: { path: key.file, content: key.privateKey } })];

  for (const place of [{ targetState: team }, { group: teamGroup }, { group: removed }])
    await assert.rejects(importTree({ hosts }, place), { saved: noImportCounts() });
  assert.deepEqual(shown().hosts, []);
  await importTree({ hosts });
  const { label, public_key } = shownHost("web").ssh_config!.identity!.ssh_key!;
  // A key that the source carries has nothing to do with the files at its path on this computer.
  assert.deepEqual([label, public_key], ["key", ""]);
});

test("an import ends when a logout empties the store, and leaves nothing behind", async (t) => {
  const { store, importTree } = await start(t);
  const { setHost } = store;
  t.mock.method(store, "setHost", async (record: Host) => {
    await setHost.call(store, record);
    if (record.label === "last") await store.clearAll();
  });
  const rests: Partial<RawEntities>[] = [
    { hosts: [host("first"), host("last"), host("late")] },
    { hosts: [host("last", { hostChain: ["last"] })] },
    { hosts: [host("last")], keyPaths: [{ path: makeSshKey(t, "ed25519").file }] },
  ];
  for (const tree of rests) {
    await assert.rejects(importTree(tree), { message: /logged out/, saved: undefined });
    assert.deepEqual(
      store.cs.filter(({ length }) => length > 0),
      [],
    );
  }
  assert.equal((await importTree({ hosts: [host("next")] })).numberOfHosts, 1);
});

test("a large configuration is read while records are saved, in a time that grows with its size", async (t) => {
  const { ask, store } = await start(t);
  const count = 20_000;
  const blocks = Array.from(
    { length: count },
    (_, n) => `Host h${n}\n ProxyJump h${n + 1}\nHost *h${n}\n User u${n}\nHost *1*\n Port 2${n}`,
  );
  const rawInput = Buffer.from(blocks.join("\n"));
  let isRead = false;
  const reading = ask(parseImportSource, { importName: "ssh", rawInput }).finally(() => (isRead = true));
  let saveCount = 0;
  for (; !isRead; saveCount++) await store.setSshKey(new SshKey({ label: "meanwhile" }));
  const { hosts } = await reading;
  assert.ok(saveCount > 20, `${saveCount} saves`);
  assert.equal(hosts.length, count + 1);
  const { identity, sshConfig, hostChain } = hosts[100]!;
  assert.deepEqual([identity.username, sshConfig?.port], ["u100", 20]);
  assert.deepEqual([hostChain.length, hostChain.at(-1)], [32, "h101"]);
});
