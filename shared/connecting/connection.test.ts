/*
 * Tests connections together with the code that reads or extends them: labels, user names,
 * transfer between processes, analytics, chained delegates and session logs. Most tests build a
 * connection from a small host record made by `sshHost` and compare what is derived from it. The
 * chain test instead records every delegate call in a list, so that both the order and the absence
 * of calls can be checked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import { decode, encode } from "../codec/codec.ts";
import type { Init } from "../records/base-entity.ts";
import type { HostFields } from "../records/host.ts";
import { getHostContextKey } from "../records/keyloom-context.ts";
import { Connection, type ConnectionInit } from "./connection.ts";
import { getConnectionAnalyticsValues } from "./connection-analytics.ts";
import type { ConnectionDelegate } from "./connection-delegate.ts";
import {
  DetachableConnectionDelegate,
  delegateOperations,
  HostChainHopDelegate,
  inertDelegate,
} from "./connection-delegates.ts";
import { setupSessionLog } from "./session-log-data.ts";

// The cleanup is tied to the end of the process, so the environment outlasts the single tests.
// Node runs "exit" listeners synchronously, so asynchronous work in it would not finish.
useTestEnvironment({ after: (clean) => void process.on("exit", clean as () => void) });

/**
 * `fields` is spread last, so an `ssh_config` in it would replace the whole default one, user name
 * included.
 */
const sshHost = (port?: number, username = "ada", fields: Init<HostFields> = {}): Init<HostFields> => ({
  address: "example.org",
  ssh_config: { port, identity: { username } },
  ...fields,
});

test("a connection is named after what it reaches", () => {
  // A label wins over the address. The bracketed form needs both a user name and a port: 2222
  // without a user name still gives the plain address. For telnet even port 22 is spelled out.
  const cases: [ConnectionInit, string][] = [
    [{ protocol: "local" }, "Local Terminal"],
    [{ protocol: "serial" }, "Serial"],
    [{ protocol: "serial", serialOptions: { path: "/dev/ttyS0" } }, "/dev/ttyS0"],
    [{ protocol: "stream", stream: {} }, "Multiplayer"],
    [{ host: sshHost(2222, "ada", { label: "My host" }) }, "My host"],
    [{ host: sshHost() }, "example.org"],
    [{ host: sshHost(2222) }, "ada@[example.org]:2222"],
    [{ host: sshHost(2222, "") }, "example.org"],
    [
      { host: { address: "example.org", telnet_config: { port: 22, identity: { username: "ada" } } } },
      "ada@[example.org]:22",
    ],
  ];
  for (const [init, label] of cases) assert.equal(new Connection(init).displayLabel, label);
});

test("a user name of blanks counts as missing until the identity service has one", () => {
  const connection = new Connection({ host: sshHost(22, "  ") });
  assert.ok(connection.isHostMissingNecessaryFields());
  const context = { username: "keyloom" } as never;
  // Contexts are looked up by a key computed from the host, so the map must use the same function
  // to be found.
  const perHostKeyloomContexts = new Map([[getHostContextKey(connection.host), context]]);
  const known = connection.clone({ perHostKeyloomContexts });
  assert.equal(known.username, "keyloom");
  assert.ok(!known.isHostMissingNecessaryFields());
  assert.ok(!new Connection({ protocol: "local" }).isHostMissingNecessaryFields());
});

test("a connection that was sent to another process equals the original, except for its live parts", () => {
  const snippet = {
    script: "x",
    startupScript: "\n  \nfirst line\n",
    snippetOrigin: "snippetMultiExecution",
  } as const;
  const connection = new Connection({
    host: sshHost(2222),
    startupSnippetOverwrite: snippet,
    perHostKeyloomContexts: new Map([["id:1", { username: "u" } as never]]),
    multikeySunsetAcknowledged: true,
  });
  const copy = new Connection(decode(encode(connection.toTransferableObject())) as ConnectionInit);
  // Comparing the transferable forms leaves out what cannot travel; the next assertions cover what
  // the copy gets instead.
  assert.deepEqual(copy.toTransferableObject(), connection.toTransferableObject());
  // The label is the first line of the script that is not blank, so the two leading empty lines
  // are skipped.
  assert.equal(copy.startupSnippet?.displayLabel, "first line");
  assert.equal(copy.multikeySunsetAcknowledged, false);
  assert.equal(copy.delegate, inertDelegate);

  const clone = connection.clone({ quick: true });
  clone.abort();
  // A clone shares the abort signal with its original, so aborting either ends both. The decoded
  // copy has a signal of its own.
  assert.ok(connection.signal.aborted);
  assert.ok(!copy.signal.aborted);
});

test("analytics learn where a connection's colours and vault come from", () => {
  // A host's `encrypted_with` is matched against `encryptionKeyId`, not `id`: 7 leads to vault 5.
  // Key 8 belongs to the default vault, which is not a custom one and so yields undefined.
  const vaults = [
    { id: 5, encryptionKeyId: 7, isDefault: false },
    { id: 6, encryptionKeyId: 8, isDefault: true },
  ];
  const scheme = { ssh_config: { color_scheme: "nord dark" } };
  const cases: [Init<HostFields>, object][] = [
    [sshHost(), { theme: "no", terminalTheme: undefined, customVaultID: undefined }],
    [
      { ...scheme, encrypted_with: 7 },
      { theme: "yes", terminalTheme: "Nord Dark", customVaultID: 5 },
    ],
    [
      { ssh_config: {}, group: scheme, encrypted_with: 8 },
      { theme: "inherited", customVaultID: undefined },
    ],
  ];
  for (const [host, expected] of cases) {
    const values = getConnectionAnalyticsValues(new Connection({ host }), { vaults });
    // The comparison is partial, so a row can leave out values, as the last one does with
    // `terminalTheme`.
    assert.partialDeepStrictEqual(values, { type: "SSH", ...expected });
  }
});

test("a chain of hops reports its end once and under real names", async () => {
  const heard: unknown[][] = [];
  const caller = Object.fromEntries(
    delegateOperations.map((name) => [name, (...args: unknown[]) => void heard.push([name, ...args])]),
  ) as unknown as ConnectionDelegate;
  // Both hops forward to this one object, so detaching it after the first end silences them
  // together.
  const shared = new DetachableConnectionDelegate(caller);
  const closed: string[] = [];
  const hop = (address: string) =>
    new HostChainHopDelegate(shared, new Connection({ host: { ...sshHost(2222), address } }).host, {
      close: () => void closed.push(address),
    } as never);
  const [first, second] = [hop(" one "), hop("two")];

  first.hostVerifier({ host: "127.0.0.1", port: 40000 }, "notfound", "hash", "key", "ED25519", () => {});
  // The address is trimmed and the local end of the forward, port 40000, is replaced. `pop` also
  // removes the call, so that the list below starts empty.
  assert.deepEqual(heard.pop()?.slice(0, 3), ["hostVerifier", { host: "one", port: 2222 }, "notfound"]);
  second.onError({ message: "lost", title: "two" });
  // This second end detaches again, wrapping the already silent delegate. The log notice still
  // reaches the caller, because each replacement passes it on to the one before.
  first.onDisconnect("late");
  second.requestPassphrase(() => {});
  second.onSessionLogFinishedWriting();
  assert.deepEqual(heard, [["onError", { message: "lost", title: "two" }], ["onSessionLogFinishedWriting"]]);
  // Each hop closes its own forward even when its report is dropped.
  assert.deepEqual(closed, ["two", " one "]);
  // After the detachment, questions that return a promise reject instead of staying pending.
  await assert.rejects(shared.askUserNecessaryFields(new Connection().host), /not implemented/);
});

test("a session is recorded if its vault says so, and starting over keeps the log's key", () => {
  // The entry with a null key applies to hosts that name no encryption key.
  const sessionLogsSettings = [
    { encryptionKeyId: null, enabled: true },
    { encryptionKeyId: 7, enabled: false },
  ];
  const record = (init: ConnectionInit, canWriteSessionLogs = true) => {
    const connection = new Connection(init);
    setupSessionLog(connection, { canWriteSessionLogs, sessionLogsSettings });
    return connection;
  };
  const first = record({ host: sshHost() });
  assert.equal(first.sessionLogData?.name, `${first.id}.log`);
  // `atob` gives one character per byte, so this checks for a 32-byte key.
  assert.equal(atob(first.sessionLogData!.secretKey).length, 32);
  // The clone keeps its id and gets the very same data object, so a restarted session goes on with
  // the same key. Under another id a new key is made, although the other fields come from `first`.
  assert.equal(record(first.clone()).sessionLogData, first.sessionLogData);
  assert.notEqual(
    record({ ...first, id: "duplicate" }).sessionLogData?.secretKey,
    first.sessionLogData?.secretKey,
  );

  assert.equal(record({ host: sshHost() }, false).sessionLogData, null);
  assert.equal(record({ host: sshHost(), protocol: "mosh" }).sessionLogData, null);
  // Both hosts reuse the id of `first`, which is recorded, yet the vault decides: key 7 is
  // disabled, and a shared host is left out although it names no key.
  for (const vault of [{ encrypted_with: 7 }, { is_shared: true }]) {
    assert.equal(record({ ...first, host: sshHost(22, "ada", vault) }).sessionLogData, null);
  }
});
