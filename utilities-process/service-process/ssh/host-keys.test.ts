import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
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
      "a host of that vault that was rebuilt, and whose new key a colleague has accepted",
      [
        { hostnames, key: sshd.hostKey, ...inTeam },
        { hostnames, key: otherKey },
      ],
      undefined,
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
