import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import ssh2 from "ssh2";
import type { Init } from "#shared/records/base-entity.ts";
import { KnownHost, type KnownHostFields } from "#shared/records/known-host.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

test("asks about a host key unless it is the known one, and never takes a revoked one", async (t) => {
  const ecdsa = makeSshKey(t, "ecdsa");
  const { sshd, host } = await startTestHost(t, [`HostKey ${ecdsa.file}`]);
  const provider = makeSshProvider(t);
  const hostnames = `[127.0.0.1]:${sshd.port}`;
  const ecdsaKey = ecdsa.publicKey.split(" ").slice(0, 2).join(" ");
  const otherKey = makeSshKey(t, "ed25519").publicKey;
  const [inTeam, inOtherVault] = [7, 8].map((encrypted_with) => ({ is_shared: true, encrypted_with }));

  const cases: [
    label: string,
    known: Init<KnownHostFields>[],
    question: string | undefined,
    end: RegExp,
    vault?: VaultConfig,
  ][] = [
    ["a new host", [], "notfound ED25519", /^disconnected$/],
    ["a known host", [{ hostnames, key: sshd.hostKey }], undefined, /^disconnected$/],
    ["a host known by another type of key", [{ hostnames, key: ecdsaKey }], undefined, /^disconnected$/],
    [
      "a host with another key than the known one",
      [{ hostnames, key: otherKey }],
      "mismatch ED25519",
      /^disconnected$/,
    ],
    [
      "a revoked key",
      [{ hostnames: "*", key: sshd.hostKey, marker: "@revoked" }],
      "failure ED25519",
      /revoked/,
    ],
    [
      "a personal host that a teammate's known host names",
      [{ hostnames: "*", key: sshd.hostKey, ...inTeam }],
      "notfound ED25519",
      /^disconnected$/,
    ],
    [
      "a host of another vault than that known host",
      [{ hostnames: "*", key: sshd.hostKey, ...inTeam }],
      "notfound ED25519",
      /^disconnected$/,
      inOtherVault,
    ],
    [
      "a host of the same vault",
      [{ hostnames, key: sshd.hostKey, ...inTeam }],
      undefined,
      /^disconnected$/,
      inTeam,
    ],
    [
      "a host of that vault for which the user knows another key",
      [
        { hostnames, key: sshd.hostKey, ...inTeam },
        { hostnames, key: otherKey },
      ],
      "mismatch ED25519",
      /^disconnected$/,
      inTeam,
    ],
  ];
  for (const [label, sshKnownHosts, question, end, vault] of cases) {
    const questions: string[] = [];
    const { connection, ends } = testConnection(
      t,
      { ...host, ...vault },
      {
        hostVerifier(server, result, hashedKey, pubKey, keyType, answer) {
          questions.push(`${result} ${keyType}`);
          assert.deepEqual(server, { host: "127.0.0.1", port: sshd.port });
          assert.equal(pubKey, sshd.hostKey, label);
          assert.match(hashedKey, /^[\w+/]{43}$/);
          answer(true);
        },
      },
      { sshKnownHosts: sshKnownHosts.map((fields) => new KnownHost(fields)) },
    );
    await provider.exec(connection, "true").catch(() => {});
    assert.deepEqual(questions, question ? [question] : [], label);
    assert.equal(ends.length, 1, label);
    assert.match(ends[0]!, end, label);
  }
});

/** A server that lets everybody in. */
async function startOpenServer(t: TestContext) {
  const hostKey = makeSshKey(t, "ed25519");
  const open = { port: 0, key: hostKey.publicKey.split(" ").slice(0, 2).join(" "), logins: 0 };
  const server = new ssh2.Server({ hostKeys: [hostKey.privateKey] }, (client) => {
    client
      .on("error", () => {})
      .on("authentication", (attempt) =>
        attempt.method === "none" ? attempt.reject(["password", "publickey"]) : attempt.accept(),
      )
      .on("ready", () => void open.logins++)
      .on("session", (accept) => accept().on("exec", (_, refuse) => refuse()));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  open.port = (server.address() as AddressInfo).port;
  return open;
}

test("a vault alone vouches for no other key than the one that the user's own login has met", async (t) => {
  const provider = makeSshProvider(t);
  const [web, other] = [await startOpenServer(t), await startOpenServer(t)];
  const team = { is_shared: true, encrypted_with: 7 };
  const sshKnownHosts = [web, other].map(
    ({ port, key }) => new KnownHost({ hostnames: `[127.0.0.1]:${port}`, key, ...team }),
  );
  const own = { identity: { username: "ada", password: "her own" } };
  const vaults = { identity: { username: "ada", password: "the vault's", ...team } };
  const ownKey = {
    identity: { username: "ada", ssh_key: { private_key: makeSshKey(t, "ed25519").privateKey } },
  };
  const steps: [
    label: string,
    server: typeof web,
    login: object,
    isAsked: boolean,
    answer?: boolean,
    ids?: { host: number; settings: number; groupSettings?: number },
  ][] = [
    ["the first log-in", web, own, false],
    ["a host that leads elsewhere", other, own, true, false],
    ["the vault's password there", other, vaults, false],
    ["a key there", other, ownKey, false],
    ["a key that the server may use", other, { ...ownKey, agent_forwarding: true }, true, false],
    ["the own password after all that", other, own, true, false],
    ["another host", other, own, false, true, { host: 2, settings: 2 }],
    ["that one with the first one's login", other, own, true, false, { host: 2, settings: 1 }],
    ["the first one with that one's settings", other, own, true, false, { host: 1, settings: 2 }],
    [
      "another in a group with that login",
      other,
      own,
      true,
      false,
      { host: 3, settings: 3, groupSettings: 1 },
    ],
    ["a server that was set up anew", other, own, true],
    ["its next log-in", other, own, false],
    ["the former server", web, own, false],
  ];
  let local_id = 0;
  for (const [label, server, login, isAsked, answer = true, ids = { host: 1, settings: 1 }] of steps) {
    const { logins } = server;
    const questions: string[] = [];
    // A host that a colleague takes away and brings back has other local ids.
    const record = { ...team, address: "127.0.0.1", os_name: "linux", id: ids.host, local_id: ++local_id };
    const ssh_config = { ...team, port: server.port, id: ids.settings, local_id };
    const settings = ids.groupSettings
      ? { ssh_config, group: { ssh_config: { id: ids.groupSettings, ...login } } }
      : { ssh_config: { ...ssh_config, ...login } };
    const { connection } = testConnection(
      t,
      { ...record, ...settings } as never,
      {
        hostVerifier(_server, result, _hash, _key, _type, accept) {
          questions.push(result);
          accept(answer);
        },
      },
      { sshKnownHosts },
    );
    await provider.exec(connection, "true").catch(() => {});
    assert.deepEqual(questions, isAsked ? ["mismatch"] : [], label);
    assert.equal(server.logins - logins, answer ? 1 : 0, label);
  }
});

test("asks once, however often the keys are exchanged again", async (t) => {
  const { host } = await startTestHost(t, ["RekeyLimit 768K"]);
  const provider = makeSshProvider(t);
  let questions = 0;
  const { connection, ends } = testConnection(t, host, {
    hostVerifier: (...question) => {
      questions++;
      question[5](true);
    },
  });
  const { data } = await provider.exec(connection, "head -c 100000000 /dev/zero | tr '\\0' x");
  assert.equal(data.length, 100_000_000);
  assert.equal(questions, 1);
  assert.deepEqual(ends, ["disconnected"]);
});

test("the newest way to exchange keys can be left out", async (t) => {
  const server = new ssh2.Server({ hostKeys: [makeSshKey(t, "ed25519").privateKey] }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  const host = testHost((server.address() as AddressInfo).port);
  const provider = makeSshProvider(t);
  const exchanges: string[] = [];
  for (const featureSet of [[], ["ExcludeUnstablePQCKex"]] as const) {
    const { connection } = testConnection(t, host, {}, { featureSet });
    const command = provider.exec(connection, "true");
    const [client] = await once(server, "connection");
    const [{ kex }] = await once(
      client.on("error", () => {}),
      "handshake",
    );
    exchanges.push(kex);
    connection.abort();
    await assert.rejects(command);
  }
  assert.deepEqual(exchanges, ["mlkem768x25519-sha256", "curve25519-sha256@libssh.org"]);
});
