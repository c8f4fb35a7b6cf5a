import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildKeyloomConnectionContext,
  carryOverKeyloomConnectionContext,
  type KeyloomConnectionData,
} from "#shared/connecting/keyloom-contexts.ts";
import { Host } from "#shared/records/host.ts";
import {
  getHostContextKey,
  type KeyloomConnectionContext,
  type PasskeyEntry,
} from "#shared/records/keyloom-context.ts";
import { parsePasskeyToPasskeyMeta } from "#shared/records/passkey-types.ts";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

test("logs in with passkeys, and offers others only where these were refused", async (t) => {
  const securityKey = makeSoftwareSecurityKey();
  const { sshd, privateKey, publicKey } = await startTestHost(t, [], [securityKey.publicKey]);
  const provider = makeSshProvider(t, {
    securityKeys: { fido2Sign: async (request) => securityKey.sign(request), removeSign: async () => {} },
  });
  const marked = (key: string) => `${key} #Keyloom - @alice`;
  const passkey = (public_key: string, private_key: string) => {
    const passkey = { public_key: marked(public_key), private_key };
    return { passkey, meta: parsePasskeyToPasskeyMeta(passkey) };
  };
  const strangers = ["ed25519", "rsa"].map((type) => makeSshKey(t, type));
  const [stranger, rsaStranger] = strangers.map((key) => passkey(key.publicKey, key.privateKey));
  const data: KeyloomConnectionData = {
    localPasskeys: [],
    securityPasskeys: [{ public_key: marked(securityKey.publicKey), metadata: securityKey.privateKey }],
    defaultPasskeyType: "ED25519",
    skPasskeysEnabled: true,
    username: ownUserName,
  };
  const selected = buildKeyloomConnectionContext("default", data).securityPasskeys[0]!;
  const states = (entries: unknown[]) => (entries as PasskeyEntry[]).map(({ state }) => state).join();

  type Case = [
    label: string,
    mode: string,
    passkeys: KeyloomConnectionData["localPasskeys"],
    outcome: string,
    changes?: Partial<KeyloomConnectionContext>,
    port?: number,
  ];
  const cases: Case[] = [
    ["a passkey of this device", "default", [rsaStranger!, passkey(publicKey, privateKey)], "logged in"],
    ["only passkeys of the wanted type", "RSA", [passkey(publicKey, privateKey)], "error of 0"],
    [
      "a security key in recovery",
      "default",
      [stranger!],
      "logged in",
      { selectedSecurityPasskey: selected, recoveryFlow: "keyloom-recovery-fido2" },
    ],
    [
      "refused passkeys, and a security key left",
      "default",
      [stranger!, rsaStranger!],
      "security keys after failed,failed",
    ],
    ["refused passkeys where security keys do not count", "ED25519", [stranger!], "error of 1"],
    [
      "a passkey that the user had left out",
      "default",
      [stranger!, rsaStranger!],
      "passkeys failed,to-use",
      {
        passkeys: [
          { ...stranger!, state: "to-use" },
          { ...rsaStranger!, state: "unused" },
        ],
      },
    ],
    ["no passkey but a security key", "default", [], "security keys after "],
    ["an unreachable host", "default", [stranger!], "error of undefined", {}, 1],
  ];
  for (const [label, mode, localPasskeys, expected, changes, port = sshd.port] of cases) {
    const host = new Host(testHost(port, { identity: { username: null, keyloom_mode: mode } }));
    const context = { ...buildKeyloomConnectionContext(mode, { ...data, localPasskeys }), ...changes };
    let outcome = "";
    const { connection, ends } = testConnection(
      t,
      host,
      {
        chooseKeyloomRegularPasskeys: (passkeys) => {
          outcome = `passkeys ${states(passkeys)}`;
        },
        chooseKeyloomSecurityPasskeys: (_passkeys, _failure, tried) => {
          outcome = `security keys after ${states(tried)}`;
        },
        connectedWithKeyloomPasskey: () => {
          outcome = "logged in";
        },
      },
      { perHostKeyloomContexts: new Map([[getHostContextKey(host), context]]) },
    );
    const { delegate } = connection;
    const { onError } = delegate;
    delegate.onError = (failure) => {
      outcome = `error of ${failure.numberOfFailedKeyloomKeys}`;
      onError(failure);
    };
    const shell = await openShell(provider, connection).catch(() => undefined);
    assert.equal(outcome, expected, label);
    assert.equal(ends.length, expected.startsWith("error") ? 1 : 0, label);
    shell?.close();
  }
});

test("keeps the user's choices when a connection starts over", () => {
  const data: KeyloomConnectionData = {
    localPasskeys: ["one", "two"].map((public_key) => ({ passkey: { public_key } })),
    securityPasskeys: [{ public_key: "three" }],
    defaultPasskeyType: "RSA",
    skPasskeysEnabled: true,
    username: "alice",
  };
  const fresh = buildKeyloomConnectionContext("default", data);
  assert.equal(carryOverKeyloomConnectionContext(fresh, undefined), fresh);
  const selected: PasskeyEntry = { passkey: { public_key: "three" }, state: "to-use" };
  const previous: KeyloomConnectionContext = {
    ...fresh,
    passkeys: [{ passkey: { public_key: "two" }, state: "failed" }],
    selectedSecurityPasskey: selected,
    recoveryFlow: "keyloom-recovery-fido2",
    shouldSkipSecurityPasskeys: true,
    username: "somebody else",
  };
  const kept = carryOverKeyloomConnectionContext(fresh, previous);
  assert.deepEqual(
    kept.passkeys.map(({ state }) => state),
    ["to-use", "failed"],
  );
  assert.deepEqual([kept.selectedSecurityPasskey, kept.recoveryFlow], [selected, "keyloom-recovery-fido2"]);
  assert.deepEqual([kept.shouldSkipSecurityPasskeys, kept.username], [true, "alice"]);

  const without = buildKeyloomConnectionContext("default", { ...data, securityPasskeys: [] });
  const dropped = carryOverKeyloomConnectionContext(without, previous);
  assert.deepEqual([dropped.selectedSecurityPasskey, dropped.recoveryFlow], [undefined, undefined]);
});
