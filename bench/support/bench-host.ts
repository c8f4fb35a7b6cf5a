import { type ChildProcess, spawn } from "node:child_process";
import { copyFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { inertDelegate } from "#shared/connecting/connection-delegates.ts";
import { startServiceHost, type TestServiceHost } from "#testing/service-host.ts";
import { ownUserName, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

const cleanups: (() => unknown)[] = [];
/** Stands in for the context of a test, whose helpers the benchmark uses. */
export const bench = { after: (cleanup: () => unknown) => void cleanups.push(cleanup) } as TestContext;

/** The server, as OpenSSH's programs name it. */
export const destination = `${ownUserName}@127.0.0.1`;

export async function cleanUp(): Promise<void> {
  for (const cleanup of cleanups.reverse()) await cleanup();
}

export interface BenchHost {
  host: TestServiceHost;
  port: number;
  /** A fresh connection to the server, for our own client; through a relay if its port is given. */
  connect(port?: number): Connection;
  /** Starts one of OpenSSH's programs with what it needs to reach the same server. */
  openSsh(program: "ssh" | "sftp", args: string[], port?: number): ChildProcess;
}

/** Starts one server, reachable by our client and by OpenSSH's. */
export async function startBenchHost(): Promise<BenchHost> {
  const key = makeSshKey(bench, "ed25519");
  const folder = temporaryFolder(bench);
  copyFileSync(`${key.file}.pub`, join(folder, "authorized"));
  const limits = ["MaxStartups 100", "MaxSessions 100", "PrintMotd no"];
  const { port } = await startSshd(bench, [`AuthorizedKeysFile ${join(folder, "authorized")}`, ...limits]);
  const identity = { ssh_key: { private_key: key.privateKey } };
  const delegate = {
    ...inertDelegate,
    hostVerifier: (...check: unknown[]) => (check.at(-1) as (isAccepted: boolean) => void)(true),
  };
  const options = ["UserKnownHostsFile=/dev/null", "StrictHostKeyChecking=no", "LogLevel=ERROR"];
  return {
    host: await startServiceHost(bench),
    port,
    connect: (through = port) =>
      new Connection({ protocol: "ssh", host: testHost(through, { identity }), delegate }),
    openSsh(program, args, through = port) {
      const common = ["-i", key.file, "-F", "none", ...options.flatMap((option) => ["-o", option])];
      const portOption = program === "ssh" ? "-p" : "-P";
      return spawn(program, [...common, portOption, String(through), ...args], {
        stdio: ["pipe", "pipe", "inherit"],
      });
    },
  };
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1]!;
}

export function memoryOf(pid: number): { rss: number; pss: number } {
  const text = readFileSync(`/proc/${pid}/smaps_rollup`, "utf8");
  const read = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(text)![1]) / 1024;
  return { rss: read("Rss"), pss: read("Pss") };
}
