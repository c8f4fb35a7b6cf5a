import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

const environment = {
  env_variables: [
    { name: "LC_ONE", value: "first" },
    { name: "LC_TWO", value: "second" },
  ],
  agent_forwarding: true,
};

test("programs on the host see the variables and log in with the forwarded key", async (t) => {
  const { sshd, host, privateKey } = await startTestHost(t, ["AcceptEnv LC_*"]);
  const provider = makeSshProvider(t);
  const { connection } = testConnection(t, {
    ...host,
    ssh_config: { ...host.ssh_config, ...environment },
  } as never);
  const open = await openShell(provider, connection);
  const login = `ssh -p ${sshd.port} -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null 127.0.0.1`;
  open.sendData(`echo $LC_ONE $LC_TWO; ssh-add -l; ${login} 'echo nested $((40 + 2))'\r`);
  await open.waitFor("nested 42");
  assert.match(open.output, /first second\r\n256 SHA256:\S+ .*\(ED25519\)/);
  assert.doesNotMatch(open.output, new RegExp(privateKey.slice(40, 60)));
});

test("a signature for the certificate of a security key is valid", async (t) => {
  const authority = makeSshKey(t, "ed25519");
  const securityKey = makeSoftwareSecurityKey();
  const file = join(temporaryFolder(t), "key");
  writeFileSync(`${file}.pub`, securityKey.publicKey);
  execFileSync("ssh-keygen", ["-q", "-s", authority.file, "-I", "test", "-n", ownUserName, `${file}.pub`]);
  const certificate = readFileSync(`${file}-cert.pub`, "utf8");
  const { sshd } = await startTestHost(t, [], [`cert-authority ${authority.publicKey}`]);
  const ssh_key = { private_key: securityKey.privateKey, certificates: [{ certificate }] };
  const provider = makeSshProvider(t, {
    securityKeys: { fido2Sign: async (request) => securityKey.sign(request), removeSign: async () => {} },
  });
  const host = testHost(sshd.port, { identity: { ssh_key }, agent_forwarding: true });
  const open = await openShell(provider, testConnection(t, host).connection);
  const sign = `ssh-keygen -Y sign -n test -f ${file}-cert.pub < ${file}.pub > ${file}.sig`;
  const check = `ssh-keygen -Y check-novalidate -n test -s ${file}.sig < ${file}.pub`;
  open.sendData(`${sign}; ${check}; echo "[over $?]"\r`);
  await open.waitFor(/\[over \d+\]/);
  assert.match(open.output, /Good "test" signature/);
});

test("the agent on a shared host has only the keys of its own vault, and that on a personal host has all", async (t) => {
  const provider = makeSshProvider(t);
  const places = { personal: {}, shared: { is_shared: true, encrypted_with: 7 } };
  const countKeysOn = async (place: object) => {
    const { host } = await startTestHost(t);
    const ssh_config = { ...host.ssh_config, ...environment };
    const { connection } = testConnection(t, { ...host, ...place, ssh_config } as never);
    const open = await openShell(provider, connection);
    open.sendData('echo "[$(ssh-add -l | wc -l) keys]"\r');
    await open.waitFor(/\[\d+ keys\]/);
    return Number(/\[(\d+) keys\]/.exec(open.output)![1]);
  };
  const { personal, shared } = places;
  const counts: number[] = [];
  for (const place of [personal, shared, shared, personal]) counts.push(await countKeysOn(place));
  assert.deepEqual(counts, [1, 1, 2, 4]);
});

test("a server that refuses all of that still gives a shell, with or without a terminal", async (t) => {
  const { host } = await startTestHost(t, ["AllowAgentForwarding no", "PermitTTY no"]);
  const provider = makeSshProvider(t);
  const { connection } = testConnection(t, {
    ...host,
    ssh_config: { ...host.ssh_config, ...environment },
  } as never);
  const open = await openShell(provider, connection);
  open.sendData("echo [$LC_ONE] $SSH_AUTH_SOCK $((40 + 2))\n");
  await open.waitFor("[] 42");
});
