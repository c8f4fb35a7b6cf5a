import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { RawHost } from "#shared/import/raw-entities.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { writeFiles } from "#testing/import-files.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { doParse } from "../do-parse.ts";
import { parseSshConfig } from "./openssh-config.ts";

/** Each with the names that it spells out. */
const configurations: [names: string, text: string][] = [
  ["web db", "Host web db\n HostName 10.0.0.5\n Port 2222\nHost web\n Port 1\n User second"],
  ["web", "User top\nHost *\n User admin\n ForwardAgent yes\nHost web\n User own\n ForwardAgent no"],
  [
    "a b",
    'HOST a\r\n\thostname=%h.example # why\r\n\tPORT = 23\r\n\tforwardagent Yes\r\nhost "b"\r\n user "b b"\r\n',
  ],
  ["x.lan y.lan z", "Host x.lan y.lan z\nHost *.lan !y.*\n User lan\nHost z !z\n Port 5\nHost *a*n\n Port 6"],
  [
    "f",
    `Host f\n LocalForward 127.0.0.1:8080 db:5432\n LocalForward [::1]:81\t[fe80::2]:82\n RemoteForward 9000   localhost:90
     DynamicForward 1080\n DynamicForward 10.0.0.1:1081\nHost *\n DynamicForward 1080\n LocalForward 7 far:7`,
  ],
  [
    "one two three direct piped",
    `Host one\n ProxyJump two,three\nHost two three direct\n ProxyJump none\nHost piped\n ProxyCommand nc %h %p
     Host *\n ProxyJump me@gate.example:2200`,
  ],
  [
    "z zz long",
    "Host z zz long\nHost z? !*\nHost z?\n User two\nHost ?\n User one\nHost *?o*?g\n Port 4\nHost *?o*?\n Port 5",
  ],
  [
    "twice",
    "Host twice\nHost t*\n User first\nHost *\n Port 1\nHost t*\n User second\n Port 2\n ForwardAgent yes",
  ],
  ["one two", "Host one\n User corp\\\\anna\nHost two\n User corp\\bob"],
  ["v6", "Host v6\n HostName 2001:db8::1\n ProxyJump [2001:db8::2]:2022\nHost 2001:*\n ProxyJump none"],
];

/** The host in the words of `ssh -G`. */
function linesOf({ address, identity, sshConfig, pfRules, hostChain }: RawHost): string[] {
  const forwards = pfRules.map(({ pf_type, bound_address, local_port, hostname, remote_port }) => {
    const keyword = `${pf_type.split(" ")[0]!.toLowerCase()}forward`;
    const listening = bound_address ? `[${bound_address}]:${local_port}` : local_port;
    return `${keyword} ${listening}${pf_type === "Dynamic Rule" ? "" : ` [${hostname}]:${remote_port}`}`;
  });
  return [
    `hostname ${address}`,
    `user ${identity.username ?? userInfo().username}`,
    `port ${sshConfig?.port ?? 22}`,
    `forwardagent ${sshConfig?.agent_forwarding ? "yes" : "no"}`,
    ...forwards,
    ...(hostChain.length > 0 ? [`proxyjump ${hostChain.join(",")}`] : []),
  ];
}

test("every host agrees with OpenSSH's own reading", (t) => {
  const { userDataPath: folder } = useTestEnvironment(t);
  for (const [names, text] of configurations) {
    writeFiles(folder, { config: text });
    const { hosts } = parseSshConfig(text);
    for (const [place, name] of names.split(" ").entries()) {
      const output = execFileSync("ssh", ["-G", "-T", "-F", join(folder, "config"), name], {
        encoding: "utf8",
      });
      const expected = output.match(/^(hostname|user|port|forwardagent|\w+forward|proxyjump) .*/gm)!;
      assert.equal(hosts[place]?.label, name);
      assert.deepEqual(linesOf(hosts[place]).sort(), [...expected].sort(), name);
    }
  }
});

test("a jump host without a block of its own is made, and a chain lists the whole way", (t) => {
  useTestEnvironment(t);
  const { hosts } = parseSshConfig(`
    Host deep
      ProxyJump middle, ssh://ann@gate:2200
    Host middle
    Host gate
      HostName gate.example
      User nobody
      LocalForward 1 a:2
    Host *
      ProxyJump edge.example
      IdentityFile ~/.ssh/general`);
  assert.deepEqual(
    hosts.map(({ label, hostChain }) => [label, ...hostChain]),
    [
      ["deep", "edge.example", "middle", "ssh://ann@gate:2200"],
      ["middle", "edge.example"],
      ["gate", "edge.example"],
      ["ssh://ann@gate:2200", "edge.example"],
      ["edge.example"],
    ],
  );
  const { address, identity, sshConfig, pfRules, identityFile } = hosts[3]!;
  assert.deepEqual([address, identity.username, sshConfig?.port, pfRules], ["gate.example", "ann", 2200, []]);
  assert.equal(identityFile, hosts[0]!.identityFile);
});

test("keys, variables, and what is left out", (t) => {
  useTestEnvironment(t);
  const tree = parseSshConfig(`
    Include a
      include b
    # Include c
    Host one
      IdentityFile own
      SendEnv PATH UNSET_VARIABLE LC_* A=b=c
      stray
      Port x
      LocalForward /run/socket db:1
      LocalForward 1 /run/socket
      RemoteForward 1080
      LocalForward *:5 db:6
    Host two
      IdentityFile first
      IdentityFile second
      ProxyCommand nc %h %p
    Host three
    Host keyless
      IdentityFile none
      ProxyCommand none
    Match all
      User matched
    Host thr?e ${"*e".repeat(40)}x
      User asked
    Host *
      IdentityFile general`);
  const [one, , three] = tree.hosts;
  assert.deepEqual(
    tree.hosts.map(({ identityFile }) => identityFile?.path),
    ["own", "second", "general", undefined],
  );
  assert.deepEqual(one?.sshConfig, {
    env_variables: [
      { name: "PATH", value: process.env.PATH },
      { name: "UNSET_VARIABLE", value: "" },
      { name: "A", value: "b" },
    ],
  });
  assert.deepEqual(
    one?.pfRules.map(({ bound_address }) => bound_address),
    ["0.0.0.0"],
  );
  assert.equal(three?.identity.username, "asked");
  assert.deepEqual([tree.numberOfIgnoredSubconfigs, tree.numberOfIgnoredForwards], [2, 3]);
  assert.equal(tree.numberOfIgnoredProxyCommands, 1);
});

test("the SSH folder gives its configurations, keys and known hosts, and nothing else", async (t) => {
  const homePath = temporaryFolder(t);
  const folder = join(homePath, ".ssh");
  useTestEnvironment(t, { homePath });
  const [key, other] = [makeSshKey(t, "ed25519", "-N", "secret"), makeSshKey(t, "ecdsa")];
  writeFiles(folder, {
    config: "Host web\n IdentityFile ~/.ssh/id\n Port 2200",
    more: "Host db",
    notes: 'Host broken\n User "open',
    authorized_keys: "Host authorized",
    "known_hosts.old": "Host old",
    large: `Host large\n${"#".repeat(10 * 2 ** 20)}`,
    id: key.privateKey,
    "lonely.pub": other.publicKey,
    known_hosts: [
      `[web]:2222,10.0.0.9 ${key.publicKey}`,
      `[web]:2222 ${other.publicKey}`,
      `fe80::1:22 ${key.publicKey}`,
      `*.example ${key.publicKey}`,
      `@cert-authority ca.example ${other.publicKey}`,
    ].join("\r\n"),
  });
  mkdirSync(join(folder, "sockets"));
  const tree = await doParse({ importName: "ssh" });
  assert.deepEqual(
    tree.hosts.map(({ address, sshConfig }) => `${address} ${sshConfig?.port}`),
    ["web 2200", "db undefined", "web 2222", "10.0.0.9 22", "fe80::1:22 22"],
  );
  assert.deepEqual(tree.keyPaths, [{ path: join(folder, "id") }]);
  assert.equal(tree.hosts[0]?.identityFile, tree.keyPaths[0]);
  assert.deepEqual(
    tree.knownHosts.map(({ marker, hostnames }) => marker + hostnames),
    ["[web]:2222", "10.0.0.9", "[web]:2222", "fe80::1:22", "*.example", "@cert-authorityca.example"],
  );

  for (const config of ['Host web\n User "open\n', "Host web\0"]) {
    writeFiles(folder, { config });
    await assert.rejects(doParse({ importName: "ssh" }), { name: "UnsupportedFileFormat", message: "" });
  }
});
