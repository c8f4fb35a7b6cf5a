import { execFileSync } from "node:child_process";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { writeTree } from "./file-trees.ts";
import { freePort } from "./free-port.ts";
import { obeyingModes, startServerProgram } from "./server-program.ts";
import { ownUserName, testHost } from "./ssh-connection.ts";
import { makeSshKey } from "./sshd.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** Starts the SSH server of small devices, with OpenSSH's program for files. Gives the host to log in to. */
export async function startDropbear(test: TestContext): Promise<Init<HostFields>> {
  const folder = temporaryFolder(test);
  const port = await freePort();
  const hostKey = join(folder, "host-key");
  execFileSync("dropbearkey", ["-t", "ed25519", "-f", hostKey], { stdio: "ignore" });
  const key = makeSshKey(test, "ed25519");
  const { uid, gid } = userInfo();
  // Dropbear looks for keys only in the user's home, so it reads a list of users in which that is our folder.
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
