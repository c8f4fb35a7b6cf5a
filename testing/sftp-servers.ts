import { execFileSync } from "node:child_process";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { writeTree } from "./file-trees.ts";
import { freePort } from "./free-port.ts";
import { startProftpd } from "./proftpd.ts";
import { obeyingModes, startServerProgram } from "./server-program.ts";
import { ownUserName, testHost } from "./ssh-connection.ts";
import { makeSshKey, startSshd } from "./sshd.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type StartServer = (test: TestContext) => Promise<Init<HostFields>>;

/**
 * The SFTP servers that a Debian machine can install. They read the same requests differently. Each obeys the modes of
 * files, also when root runs the test, and is given as the host to log in to.
 */
export const sftpServers: Record<string, StartServer> = {
  "OpenSSH's internal server": openSsh("internal-sftp"),
  "OpenSSH's sftp-server": openSsh("/usr/lib/openssh/sftp-server"),
  "OpenSSH without posix-rename": openSsh("internal-sftp -P posix-rename"),
  "OpenSSH with gesftpserver": openSsh("/usr/libexec/gesftpserver"),
  "dropbear with OpenSSH's sftp-server": startDropbear,
  proftpd: startProftpd,
  asyncssh: python("asyncssh-server.py"),
  paramiko: python("paramiko-server.py"),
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

function python(script: string): StartServer {
  return async (test) => {
    const port = await freePort();
    const { file } = makeSshKey(test, "ecdsa", "-m", "PEM");
    const command = ["/usr/bin/python3", join(import.meta.dirname, script), `${port}`, file];
    await startServerProgram(test, [...obeyingModes, ...command], (line) => line === "ready");
    return testHost(port, { identity: { password: "any" } });
  };
}

async function startDropbear(test: TestContext): Promise<Init<HostFields>> {
  const folder = temporaryFolder(test);
  const port = await freePort();
  const hostKey = join(folder, "host-key");
  execFileSync("dropbearkey", ["-t", "ed25519", "-f", hostKey], { stdio: "ignore" });
  const key = makeSshKey(test, "ed25519");
  const { uid, gid } = userInfo();
  // It looks for keys only in the user's home, so it reads a list of users in which that is our folder.
  writeTree(folder, {
    ".ssh/authorized_keys": key.publicKey,
    users: `${ownUserName}:x:${uid}:${gid}::${folder}:/bin/sh\n`,
    groups: `${ownUserName}:x:${gid}:\n`,
  });
  const command = [
    "dropbear",
    "-F",
    "-E",
    "-p",
    `127.0.0.1:${port}`,
    "-r",
    hostKey,
    "-P",
    join(folder, "pid"),
  ];
  await startServerProgram(
    test,
    [...obeyingModes, ...command],
    (line) => line.includes("Not backgrounding"),
    {
      PATH: `${process.env.PATH}:/usr/sbin`,
      LD_PRELOAD: "libnss_wrapper.so",
      NSS_WRAPPER_PASSWD: join(folder, "users"),
      NSS_WRAPPER_GROUP: join(folder, "groups"),
    },
  );
  return testHost(port, { identity: { ssh_key: { private_key: key.privateKey } } });
}
