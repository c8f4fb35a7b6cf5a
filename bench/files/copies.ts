/*
 * Judges copies in two ways: their time against `sftp` on the same server, and their peak memory
 * for a large file against a small one. `copy` logs in, lists a folder and transfers one entry, to
 * be comparable with `runSftp`, which also logs in for its single command. Some cases go through a
 * relay that adds a delay, where waiting for answers weighs more than moving bytes. Each side has
 * its own target folder, and both are emptied by `prepare`.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Connection } from "#shared/connecting/connection.ts";
import type { OutOfProcessServiceClient } from "#shared/service-protocol/service-client.ts";
import { writeTree } from "#testing/file-trees.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { answering, run } from "../../utilities-process/service-process/files/test-files.ts";
import { type BenchHost, bench, destination } from "../support/bench-host.ts";
import { compare, judge } from "../support/judge.ts";

export const FAR_DELAY_MS = 10;
const MEGABYTE = 1_000_000;

type Direction = "put" | "get";

/** Logs in and copies one entry of `from` into `to`, from disk to disk. */
async function copy(
  client: OutOfProcessServiceClient,
  connection: Connection,
  direction: Direction,
  from: string,
  name: string,
  to: string,
) {
  const [local, remote] = [await client.files.connectLocal(), await client.files.connect(connection, client)];
  // The direction merely swaps the two sides. The server runs on the same disk, so `from` and `to`
  // are valid paths on either.
  const [source, target] = direction === "put" ? [local, remote] : [remote, local];
  // `copy` of the client takes listed entries, not a name, so the folder is listed and narrowed
  // down to one entry.
  const items = (await source.changeDirectory(from)).filter(({ filename }) => filename === name);
  const transfer = await client.files.copy(
    source.folder,
    items,
    { ...target.folder, path: to },
    answering({}),
  );
  // Anything but an empty list stops the benchmark, so that such a copy does not enter the
  // figures.
  assert.deepEqual(await run(transfer!), []);
  remote.close();
}

/** Runs one command of `sftp`, with its login. */
export async function runSftp({ openSsh }: BenchHost, port: number, command: string): Promise<void> {
  const sftp = openSsh("sftp", ["-q", "-b", "-", destination], port);
  sftp.stdin!.end(`${command}\n`);
  sftp.stdout!.resume();
  // The exit code has to be 0 and no signal may have ended the program, or its time would be that
  // of a failed command.
  assert.deepEqual(await once(sftp, "close"), [0, null]);
}

export async function judgeCopies(benchHost: BenchHost): Promise<void> {
  const { client } = await benchHost.host.connect();
  const far = await startTcpRelay(bench, benchHost.port, FAR_DELAY_MS);
  const [from, to] = [temporaryFolder(bench), temporaryFolder(bench)];
  writeFileSync(join(from, "large"), Buffer.alloc(400 * MEGABYTE, "some text\n"));
  // Spreads 300 files of 4,000 bytes over ten folders, 30 in each: number 17 becomes tree/7/17.
  writeTree(
    from,
    Object.fromEntries(Array.from({ length: 300 }, (_, n) => [`tree/${n % 10}/${n}`, "x".repeat(4000)])),
  );
  const [ours, theirs] = [join(to, "ours"), join(to, "theirs")];
  // Without this, later rounds would find the files of earlier ones and measure overwriting.
  const prepare = async () => {
    for (const folder of [ours, theirs]) {
      rmSync(folder, { recursive: true, force: true });
      mkdirSync(folder);
    }
  };
  // The last two columns are the highest ratio of times and the number of rounds. A limit of 0.1
  // allows 1 s where `sftp` takes 10.
  const cases = [
    ["400 MB up", "put", "large", benchHost.port, 1, 5],
    ["400 MB down", "get", "large", benchHost.port, 1, 5],
    ["400 MB down, far", "get", "large", far.port, 1, 3],
    ["300 small files up, far", "put", "tree", far.port, 0.1, 1],
    ["300 small files down, far", "get", "tree", far.port, 0.1, 1],
  ] as const;
  for (const [what, direction, name, port, limit, roundCount] of cases) {
    const times = await compare(
      () => copy(client, benchHost.connect(port), direction, from, name, ours),
      () => runSftp(benchHost, port, `${direction} -r ${join(from, name)} ${theirs}`),
      { roundCount, prepare },
    );
    judge(`${what}, time against sftp`, times, limit);
  }
}

/** The peak of a fresh service host that copies a file up and down. */
export async function judgeCopyMemory({ connect }: BenchHost): Promise<void> {
  // Each size gets its own host, because the peak of a process never falls: the second size would
  // inherit the peak of the first.
  const peakFor = async (megabytes: number) => {
    const host = await startServiceHost(bench);
    const { client } = await host.connect();
    const [from, to] = [temporaryFolder(bench), temporaryFolder(bench)];
    writeFileSync(join(from, "file"), "");
    // Extends the empty file to its size without writing its content, which then reads as zeros.
    truncateSync(join(from, "file"), megabytes * MEGABYTE);
    for (const direction of ["put", "get"] as const) {
      await copy(client, connect(), direction, from, "file", to);
      rmSync(join(to, "file"));
    }
    // Linux gives the peak in units of 1024 bytes, so 204,800 becomes 200 MB.
    return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${host.process.pid}/status`, "utf8"))![1]) / 1024;
  };
  judge("peak memory for 2 GB against 100 MB", [await peakFor(2000), await peakFor(100)], 1.2, "MB");
}
