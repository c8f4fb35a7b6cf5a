import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { freePort, isPortOpen } from "./free-port.ts";
import { obeyingModes, startServerProgram } from "./server-program.ts";
import { ownUserName, testHost } from "./ssh-connection.ts";
import { makeSshKey } from "./sshd.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const PASSWORD = "a test's own";

/** Starts an SFTP server that is not OpenSSH's, and reads some requests differently. Gives the host to log in to. */
export async function startProftpd(test: TestContext): Promise<Init<HostFields>> {
  const folder = temporaryFolder(test);
  const port = await freePort();
  const { uid, gid } = userInfo();
  const hash = execFileSync("openssl", ["passwd", "-6", PASSWORD], { encoding: "utf8" }).trim();
  writeFileSync(join(folder, "users"), `${ownUserName}:${hash}:${uid}:${gid}::${folder}:/bin/sh\n`, {
    mode: 0o600,
  });
  const lines = [
    "ModulePath /usr/lib/proftpd",
    "LoadModule mod_sftp.c",
    "ServerType standalone",
    `Port ${port}`,
    "DefaultAddress 127.0.0.1",
    "UseReverseDNS off",
    "WtmpLog off",
    "AuthPAM off",
    "AuthOrder mod_auth_file.c",
    `AuthUserFile ${folder}/users`,
    "RequireValidShell off",
    "RootLogin on",
    "UseFtpUsers off",
    "AllowOverwrite on",
    `PidFile ${folder}/pid`,
    `ScoreboardFile ${folder}/scoreboard`,
    `DelayTable none`,
    "SFTPEngine on",
    `SFTPHostKey ${makeSshKey(test, "ecdsa", "-m", "PEM").file}`,
  ];
  writeFileSync(join(folder, "config"), `${lines.join("\n")}\n`);
  const command = [...obeyingModes, "/usr/sbin/proftpd", "--nodaemon", "--config", join(folder, "config")];
  const server = await startServerProgram(test, command, (line) => line.includes("standalone mode"));
  // It says so shortly before it listens.
  while (!(await isPortOpen(port))) {
    assert.equal(server.process.exitCode, null, server.log.join("\n"));
    await delay(20);
  }
  return testHost(port, { identity: { password: PASSWORD } });
}
