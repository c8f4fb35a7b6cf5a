import assert from "node:assert/strict";
import { execFile, execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import { startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Host } from "./host.ts";
import { KnownHost } from "./known-host.ts";

const run = promisify(execFile);

test("OpenSSH logs in with the effective settings of a host and trusts its known host", async (t) => {
  const folder = temporaryFolder(t);
  const createKey = (name: string) => {
    const file = join(folder, name);
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", file]);
    return { private_key: readFileSync(file, "utf8"), public_key: readFileSync(`${file}.pub`, "utf8") };
  };
  const key = createKey("key");
  const otherKey = createKey("other-key");
  const { username } = userInfo();
  const server = await startSshd(t, [
    `AllowUsers ${username}`,
    `AuthorizedKeysFile ${join(folder, "key.pub")}`,
    "AuthenticationMethods publickey",
  ]);

  /** Each value is set on a different level. */
  const hostWith = (ssh_key: typeof key) =>
    new Host({
      address: "127.0.0.1",
      ssh_config: { identity: { is_visible: false, username } },
      group: {
        ssh_config: { port: server.port },
        parent_group: { ssh_config: { identity: { is_visible: false, ssh_key } } },
      },
    });

  const logIn = async (host: Host, pubKey: string) => {
    const { port, identity } = host.getMergedSshConfig();
    const knownHost = KnownHost.createFromConnection(
      { host: host.address, port, pubKey, canEditHost: true },
      { host },
    );
    const [keyFile, knownHostsFile] = [join(folder, "resolved-key"), join(folder, "known-hosts")];
    writeFileSync(keyFile, identity.ssh_key!.private_key, { mode: 0o600 });
    writeFileSync(knownHostsFile, `${knownHost.toOpenSshFormat()}\n`);
    const options = [
      `UserKnownHostsFile=${knownHostsFile}`,
      "GlobalKnownHostsFile=none",
      "StrictHostKeyChecking=yes",
      "IdentityAgent=none",
      "IdentitiesOnly=yes",
      "BatchMode=yes",
    ].flatMap((option) => ["-o", option]);
    const target = ["-i", keyFile, "-p", `${port}`, "-l", identity.username, host.address];
    const { stdout } = await run("ssh", ["-F", "none", ...options, ...target, "id -un"]);
    return stdout.trim();
  };

  assert.equal(await logIn(hostWith(key), server.hostKey), username);
  await assert.rejects(logIn(hostWith(otherKey), server.hostKey), /Permission denied/);
  const strangersKey = otherKey.public_key.split(" ").slice(0, 2).join(" ");
  await assert.rejects(logIn(hostWith(key), strangersKey), /Host key verification failed/);
});
