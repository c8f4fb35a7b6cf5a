/*
 * Times writing and then reading one 400 MB file over SFTP, through the provider's own file client
 * and through the `sftp` program. `copy` and `program` each wrap a whole session with its login,
 * so `measure` can time both kinds alike and gather the times by name. In each round the writes
 * come first, because the reads take the remote file they leave behind. The rates are returned as
 * text, and a low ratio does not fail the run.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Sftp } from "#native/libvellmar/sftp.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { makeSshProvider } from "../../utilities-process/service-process/ssh/test-host.ts";
import { type BenchHost, bench, destination, median } from "./bench-host.ts";

const SIZE = 400_000_000;
const ROUNDS = 5;
/** The size that copies between two file systems work with. */
const BLOCK_SIZE = 60_000;

/** How fast a large file is read from and written to the host, with the login before it. */
export async function judgeFiles({ connect, openSsh }: BenchHost): Promise<string> {
  const folder = temporaryFolder(bench);
  const local = join(folder, "local");
  const remote = join(folder, "remote");
  writeFileSync(local, Buffer.alloc(SIZE, "some text\n"));
  const provider = makeSshProvider(bench);

  // `onReady` hands over the files while the promise of `provider.fs` is still pending. That
  // promise is awaited only after `files.end()`, since `work` would not start if it were awaited
  // first.
  const copy = async (work: (files: Sftp) => Promise<void>) => {
    const ready = Promise.withResolvers<Sftp>();
    const done = provider.fs(connect(), {
      onReady: (files) => ready.resolve(files as Sftp),
      onFinished() {},
    });
    const files = await ready.promise;
    await work(files);
    files.end();
    await done;
  };
  const program = async (command: string) => {
    const sftp = openSsh("sftp", ["-q", "-b", "-", destination]);
    sftp.stdin!.end(`${command}\n`);
    // The output is discarded, but it has to be read, or the stream would never close.
    await once(sftp.stdout!.resume(), "close");
  };
  const times: Record<string, number[]> = {};
  const measure = async (name: string, work: () => Promise<void>) => {
    const start = performance.now();
    await work();
    times[name] = [...(times[name] ?? []), performance.now() - start];
  };

  const block = Buffer.alloc(BLOCK_SIZE, "some text\n");
  for (let round = 0; round < ROUNDS; round++) {
    await measure("our write", () =>
      copy(async (files) => {
        const file = await files.open(remote, "w");
        // `subarray` shortens the last block: 6,666 blocks of 60,000 bytes leave 40,000 for the
        // final write.
        for (let left = SIZE; left > 0; left -= BLOCK_SIZE) await file.write(block.subarray(0, left));
        await file.close();
      }),
    );
    await measure("write", () => program(`put ${local} ${remote}`));
    await measure("our read", () =>
      copy(async (files) => {
        const file = await files.open(remote, "r");
        // An empty result marks the end of the file, so the loop needs no body.
        while ((await file.read(BLOCK_SIZE)).length > 0);
        await file.close();
      }),
    );
    await measure("read", () => program(`get ${remote} /dev/null`));
  }
  // Bytes per 1000 and per millisecond are MB/s: 400,000,000 bytes in 2,000 ms give 200.
  const rate = (name: string) => SIZE / 1000 / median(times[name]!);
  return ["read", "write"]
    .map((name) => {
      const [own, other] = [rate(`our ${name}`), rate(name)];
      return `SFTP ${name}: ${own.toFixed()} MB/s, sftp ${other.toFixed()} MB/s, ratio ${(own / other).toFixed(2)} (at least 1)`;
    })
    .join("\n");
}
