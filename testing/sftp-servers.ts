import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { startDropbear } from "./dropbear.ts";
import { freePort } from "./free-port.ts";
import { needsMounts } from "./needs-mounts.ts";
import { startProftpd } from "./proftpd.ts";
import { obeyingModes, startServerProgram } from "./server-program.ts";
import { testHost } from "./ssh-connection.ts";
import { makeSshKey, startSshd } from "./sshd.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type StartServer = (test: TestContext) => Promise<Init<HostFields>>;

interface SftpServer {
  /** Gives the host to log in to. The server obeys the modes of files, also when root runs the test. */
  start: StartServer;
  /** Why it cannot run on this machine. */
  skip?: string | false;
  /** It stores no link with a relative path. */
  makesLinksAbsolute?: boolean;
  /** It would rename what a link leads to, so that renaming one is refused. */
  renamesNoLinks?: boolean;
}

/** The SFTP servers that a Debian machine can install, by name. They read the same requests differently. */
export const sftpServers: Record<string, SftpServer> = {
  "OpenSSH's internal server": { start: openSsh("internal-sftp") },
  "OpenSSH's sftp-server": { start: openSsh("/usr/lib/openssh/sftp-server") },
  "OpenSSH without posix-rename": { start: openSsh("internal-sftp -P posix-rename") },
  "OpenSSH with gesftpserver": { start: openSsh("/usr/libexec/gesftpserver") },
  "OpenSSH with mysecureshell": { start: startMySecureShell, ...needsMounts, makesLinksAbsolute: true },
  "dropbear with OpenSSH's sftp-server": { start: startDropbear },
  proftpd: { start: startProftpd, renamesNoLinks: true },
  asyncssh: { start: python("asyncssh-server.py") },
  paramiko: { start: python("paramiko-server.py") },
};

/** OpenSSH's server of logins, with this program for files. */
function openSsh(program: string): StartServer {
  return async (test) => {
    const key = makeSshKey(test, "ed25519");
    const config = [`ForceCommand ${program}`, `AuthorizedKeysFile ${key.file}.pub`];
    const { port } = await startSshd(test, config, { launcher: obeyingModes });
    return testHost(port, { identity: { ssh_key: { private_key: key.privateKey } } });
  };
}

/** It reads its settings from one place only, and by default locks users into their home. */
function startMySecureShell(test: TestContext): Promise<Init<HostFields>> {
  const settings = join(temporaryFolder(test), "settings");
  const lines = ["StayAtHome false", "VirtualChroot false", "ResolveIP false", "ShowLinksAsLinks true"];
  writeFileSync(settings, ["<Default>", ...lines, "</Default>", ""].join("\n"));
  const run = "exec mysecureshell -c /usr/lib/openssh/sftp-server";
  return openSsh(`unshare --mount sh -c "mount --bind ${settings} /etc/ssh/sftp_config && ${run}"`)(test);
}

/** `launcher` is the command before the server's own. */
export function python(script: string, launcher = obeyingModes): StartServer {
  return async (test) => {
    const port = await freePort();
    const { file } = makeSshKey(test, "ecdsa", "-m", "PEM");
    const command = ["/usr/bin/python3", join(import.meta.dirname, script), `${port}`, file];
    await startServerProgram(test, [...launcher, ...command], (line) => line === "ready");
    return testHost(port, { identity: { password: "any" } });
  };
}
