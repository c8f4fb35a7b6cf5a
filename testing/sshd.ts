import { execFileSync, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { freePort } from "./free-port.ts";
import { processEnd } from "./process-end.ts";
import { startServerProgram } from "./server-program.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const LOG_PATIENCE_MS = 60_000;

export interface Sshd {
  port: number;
  /** Its children serve one connection each. */
  pid: number;
  /** The server's public host key: type and base64. */
  hostKey: string;
  /** Every line that the server has logged. */
  log: string[];
  /** Settles once the server has logged a line that fits. */
  logs(fits: (line: string) => boolean): Promise<void>;
}

interface SshdOptions {
  /** A free one if none is given. */
  port?: number;
  /** Stands before the server's own command. */
  launcher?: string[];
}

/** Starts a real OpenSSH server; `config` holds further lines of its configuration. */
export async function startSshd(
  test: TestContext,
  config: string[] = [],
  { port: givenPort, launcher = [] }: SshdOptions = {},
): Promise<Sshd> {
  const folder = temporaryFolder(test);
  const hostKeyFile = join(folder, "host-key");
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", hostKeyFile]);
  const port = givenPort ?? (await freePort());
  const lines = [
    ...config,
    `Port ${port}`,
    "ListenAddress 127.0.0.1",
    `HostKey ${hostKeyFile}`,
    `PidFile ${join(folder, "pid")}`,
    "StrictModes no",
    "LogLevel VERBOSE",
    "Subsystem sftp internal-sftp",
    // The seconds of the last login may be just the number that a test looks for in the terminal.
    "PrintLastLog no",
    // Tests must not read the developer's own shell files, and a killed shell must not write to them.
    `Match User ${userInfo().username}`,
    `SetEnv HOME=${folder}`,
  ];
  writeFileSync(join(folder, "config"), `${lines.join("\n")}\n`);
  // The server refuses to start without this folder, which the system's own service would have made.
  if (process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true });

  const command = [...withoutTerminalGroup(folder), ...launcher, "/usr/sbin/sshd", "-D", "-e"];
  const server = await startServerProgram(test, [...command, "-f", join(folder, "config")], (line) =>
    line.startsWith("Server listening"),
  );
  const { log, lines: reader } = server;
  const logs: Sshd["logs"] = async (fits) => {
    const signal = AbortSignal.timeout(LOG_PATIENCE_MS);
    while (!log.some(fits)) await once(reader, "line", { signal });
  };
  const hostKey = execFileSync("ssh-keygen", ["-y", "-f", hostKeyFile], { encoding: "utf8" });
  return {
    port,
    pid: server.process.pid!,
    hostKey: hostKey.split(" ").slice(0, 2).join(" ").trim(),
    log,
    logs,
  };
}

/**
 * The server gives each terminal to the group "tty". Where the system has not done so already, as in some containers,
 * only root may, and the session ends. This command prefix runs the server where no such group is known.
 */
function withoutTerminalGroup(folder: string): string[] {
  const { uid, gid } = userInfo();
  if (uid === 0 || /^devpts \/dev\/pts .*\bgid=/m.test(readFileSync("/proc/mounts", "utf8"))) return [];
  const groups = join(folder, "group");
  writeFileSync(groups, readFileSync("/etc/group", "utf8").replace(/^tty:.*\n/m, ""));
  const script = `mount --bind "$0" /etc/group && exec unshare --map-user=${uid} --map-group=${gid} "$@"`;
  return ["unshare", "--map-root-user", "--mount", "sh", "-c", script, groups];
}

export const childrenOf = (pid: number, commandPattern?: string): number[] =>
  (
    spawnSync("pgrep", ["-P", String(pid), ...(commandPattern ? ["-f", commandPattern] : [])], {
      encoding: "utf8",
    }).stdout.match(/\d+/g) ?? []
  ).map(Number);

/** Kills a server's sessions without notice, and leaves the server running. */
export async function dropSessions({ pid }: { pid: number }): Promise<void> {
  // Root's connection is held by the login's first process, everybody else's by a child of it.
  const holders = childrenOf(pid).flatMap((login) => [login, ...childrenOf(login)]);
  spawnSync("sh", ["-c", 'kill -KILL "$@"', "kill", ...holders.map(String)]);
  await Promise.all(holders.map(processEnd));
}

/** A key pair of the given type as `ssh-keygen` writes it, with its options. */
export function makeSshKey(test: TestContext, type: string, ...options: string[]) {
  const file = join(temporaryFolder(test), "key");
  execFileSync("ssh-keygen", [
    "-q",
    "-t",
    type,
    "-f",
    file,
    ...(options.includes("-N") ? [] : ["-N", ""]),
    ...options,
  ]);
  return {
    file,
    privateKey: readFileSync(file, "utf8"),
    publicKey: readFileSync(`${file}.pub`, "utf8").trim(),
  };
}

export interface TestUser {
  name: string;
  password: string;
}

/** A user of this machine who has a password, for as long as the test runs. The test needs `needsRoot`. */
export function makeTestUser(test: TestContext, shell = "/bin/bash"): TestUser {
  const name = `vellmar-${randomBytes(4).toString("hex")}`;
  const password = randomBytes(8).toString("hex");
  const digest = execFileSync("openssl", ["passwd", "-6", password], { encoding: "utf8" }).trim();
  execFileSync("useradd", ["--create-home", "--shell", shell, "--password", digest, name]);
  test.after(() => {
    // A login's last processes exit a moment after it, and may still write the shell's history.
    execFileSync("userdel", ["--force", name], { stdio: "ignore" });
    rmSync(`/home/${name}`, { recursive: true, force: true, maxRetries: 10 });
  });
  return { name, password };
}
