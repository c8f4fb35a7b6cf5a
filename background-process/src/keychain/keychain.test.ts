import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { take } from "typed-redux-saga";
import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import {
  cleanupSepKeys,
  deleteSshKeysAndIdentities,
  generateKey,
  generateSepKey,
  linkIdentity,
  setHardwareKeys,
  setIdentity,
  setSshKey,
  unlinkIdentity,
} from "#shared/actions/entities.ts";
import { RequestError } from "#shared/failure.ts";
import { Group } from "#shared/records/group.ts";
import { HardwareKey, WINDOWS_HELLO_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import type { SshConfig } from "#shared/records/ssh-config.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import type { TelnetConfig } from "#shared/records/telnet-config.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { addLocalInAppMessage } from "#shared/state/in-app-messages.ts";
import { updateTeamMultiKeyUsername } from "#shared/state/multi-key.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { TEAM_VAULT } from "../storage/test-device.ts";
import { serveBiometricKeys } from "./biometric-keys.ts";
import { serveKeychainRemoval } from "./keychain-removal.ts";
import { serveKeychainRequests } from "./keychain-requests.ts";

const login = { is_visible: false, username: "deploy", password: "old" };

/** An enclave in memory, behind the service that the background process really uses. */
function memoryEnclave(...labels: string[]) {
  const keys = new Map(labels.map((label) => [`public ${label}`, label]));
  const done = (result: unknown) => ({ isSuccess: true, result });
  const operations: Record<string, (payload: string) => unknown> = {
    GENERATE: (label) => done(keys.set(`public ${label}`, label) && `public ${label}`),
    REMOVE: (publicKey) => done(keys.delete(publicKey)),
    CHECK_KEY_EXISTS: (publicKey) => keys.has(publicKey),
    GET_ALL_KEYS: () => done([...keys].map(([publicKey, label]) => ({ publicKey, label }))),
  };
  const enclave = new SepKeyService({
    handle: async (name, payload) => operations[name]!(payload as string),
  });
  return { keys, enclave };
}

async function start(t: TestContext, enclave = memoryEnclave().enclave) {
  const served = await startRecordRequests(
    t,
    serveKeychainRequests,
    (store) => serveBiometricKeys(store, enclave),
    (store) => serveKeychainRemoval(store, enclave),
  );
  const nextMessage = () =>
    served.runner
      .run(function* () {
        return (yield* take(addLocalInAppMessage.request)).payload.body;
      })
      .toPromise();
  const labels = () =>
    served
      .getState()
      .entities.hardwareKeys.map(({ label }) => label)
      .sort();
  return { ...served, nextMessage, labels };
}

test("a failed generation stores nothing, and its failure holds no secret", async (t) => {
  const { ask, store } = await start(t);
  const keygenOptions = { type: "ec", curve: "no curve", password: "secret", comment: "" } as const;
  await assert.rejects(
    ask(generateKey, { keygenOptions, entity: new SshKey({ label: "key" }) }),
    (failure) => {
      assert.deepEqual(failure, new RequestError({}, generateKey.failure.type));
      return true;
    },
  );
  assert.deepEqual(store.getSshKeys(), []);
});

test("linking changes only the identity of the stored records, and skips what is not stored", async (t) => {
  const { ask, store } = await start(t);
  const host = new Host({
    address: "old",
    ssh_config: { identity: login },
    telnet_config: { identity: login },
  });
  const [untouched, removed] = ["untouched", "removed"].map(
    (address) => new Host({ address, ssh_config: { identity: login } }),
  ) as [Host, Host];
  const group = new Group({ label: "group", telnet_config: { identity: login } });
  for (const each of [host, untouched, removed]) await store.setHost(each);
  await store.setGroup(group);
  await store.setHost(store.getHost(host)!.clone({ address: "new" }));
  await store.deleteHosts([removed]);
  const identity = await ask(setIdentity, new Identity({ ...login, is_visible: true }));
  const entities = [
    { entity: new Host({ address: "Current entity", ssh_config: {} }), path: "ssh" as const },
    { entity: host, path: "ssh" as const },
    { entity: untouched },
    { entity: removed, path: "ssh" as const },
    { entity: group, path: "telnet" as const },
  ];
  await ask(linkIdentity, { data: { identity, entities }, identityPathName: "ssh" });

  const isLinked = (settings: SshConfig | TelnetConfig | null) =>
    settings?.identity?.local_id === identity.local_id;
  assert.deepEqual(
    store
      .getHosts()
      .map((each) => [each.address, isLinked(each.ssh_config), isLinked(each.telnet_config)])
      .sort(),
    [
      ["new", true, false],
      ["untouched", false, false],
    ],
  );
  assert.ok(isLinked(store.getGroup(group)!.telnet_config));
});

test("an unlinked host keeps the login in its settings and its proxy, each as a copy of its own", async (t) => {
  const { ask, store } = await start(t);
  const ssh_key = await ask(setSshKey, { entity: new SshKey({ label: "key", private_key: "text" }) });
  const identity = await ask(setIdentity, new Identity({ ...login, ssh_key, is_visible: true }));
  const host = new Host({ address: "a", ssh_config: { identity, proxy: { identity } } });
  await store.setHost(host);
  await ask(unlinkIdentity, { entity: host, identity });
  await ask(setIdentity, new Identity({ ...identity, password: "new" }));

  const settings = store.getHost(host)!.ssh_config!;
  const copies = [settings.identity!, settings.proxy!.identity!];
  for (const copy of copies) {
    assert.deepEqual(
      [copy.is_visible, copy.username, copy.password, copy.ssh_key?.label],
      [false, "deploy", "old", "key"],
    );
  }
  assert.equal(new Set([identity, ...copies].map(({ local_id }) => local_id)).size, 3);
});

test("a biometric key is made in the enclave and removed from it; a refusal keeps the record", async (t) => {
  const { keys, enclave } = memoryEnclave();
  const { ask, labels } = await start(t, enclave);
  const key = await ask(generateSepKey, { label: "laptop" });
  assert.deepEqual([labels(), key.public_key, key.storage], [["laptop"], "public laptop", "Secure Enclave"]);

  const remove = () => ask(deleteSshKeysAndIdentities, { sshKeys: [], identities: [], hardwareKeys: [key] });
  t.mock.method(enclave, "removeKey", () => Promise.reject(new Error("Locked")), { times: 1 });
  await assert.rejects(remove());
  assert.deepEqual(labels(), ["laptop"]);
  await remove();
  assert.deepEqual([labels(), keys.size], [[], 0]);
});

test("the reconciliation adds what only the enclave has, but no passkey, and drops what it has lost", async (t) => {
  const { keys, enclave } = memoryEnclave("found", "passkey");
  const { ask, dispatch, getState, labels, nextMessage, store } = await start(t, enclave);
  Object.assign(store, { keyloomRepository: { getDeviceBoundPublicKeys: () => ["public passkey"] } });
  for (const label of ["kept", "lost 1", "lost 2"]) await ask(generateSepKey, { label });
  for (const lost of ["public lost 1", "public lost 2"]) keys.delete(lost);
  const message = nextMessage();
  dispatch(cleanupSepKeys());
  assert.match(await message, /^We detected that 2 keys are missing/);
  assert.deepEqual(labels(), ["found", "kept"]);
  assert.match(JSON.stringify(getState().snacks), /1 key was found in the system which is associated/);
});

test("keys that Windows Hello has lost are dropped at the start, and no others", async (t) => {
  const { enclave } = memoryEnclave();
  const { ask, runner, store, labels, nextMessage } = await start(t, enclave);
  const hello = (label: string) =>
    new HardwareKey({ label, credentialId: label, storage: WINDOWS_HELLO_STORAGE_NAME });
  await ask(setHardwareKeys, [hello("held"), hello("lost")]);
  await ask(generateSepKey, { label: "enclave" });
  t.mock.method(windowsHello, "listCredentialIds", async () => ["held"]);
  const message = nextMessage();
  runner.run(serveBiometricKeys, store, enclave);
  assert.match(await message, /^We detected that a key is missing/);
  assert.deepEqual(labels(), ["enclave", "held"]);
});

test("only the user name of a stored MultiKey is saved", async (t) => {
  const { ask, store } = await start(t);
  await assert.rejects(ask(updateTeamMultiKeyUsername, new MultiKey({ username: "team" })));
  const multiKey = { ...new MultiKey({ username: "team" }), ...TEAM_VAULT };
  store.multiKeysRepository.save(multiKey);
  await ask(updateTeamMultiKeyUsername, new MultiKey({ local_id: multiKey.local_id, username: "ops" }));
  assert.partialDeepStrictEqual(store.multiKeysRepository.getAll(), [{ username: "ops", ...TEAM_VAULT }]);
});
