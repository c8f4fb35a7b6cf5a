/*
 * Compares shells opened through the client with `ssh -tt` sessions on the same host, by output
 * speed, echo time and memory. Speed and echo are measured for both sides within each round and
 * judged by their medians, while the memory figures are just printed. The output test passes its
 * own callbacks to `client.shell`, as it merely counts what arrives. The other two use
 * `openShell`, which keeps the output so that it can be searched and leaves the shell open until
 * it is closed.
 */
import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { OutOfProcessServiceClient } from "#shared/service-protocol/service-client.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { type BenchHost, bench, destination, median, memoryOf } from "../support/bench-host.ts";
import { judge } from "../support/judge.ts";

const OUTPUT_MEGABYTES = 60;
const ROUNDS = 5;
const KEYS = 300;
const SHELLS = 50;

/** How fast the output of a program reaches the client. */
export async function judgeShellOutput({ connect, openSsh }: BenchHost, client: OutOfProcessServiceClient) {
  const file = join(temporaryFolder(bench), "lines");
  // A line is 79 letters and a newline, 80 bytes, so 60 MB take 786,432 lines.
  writeFileSync(file, `${"x".repeat(79)}\n`.repeat((OUTPUT_MEGABYTES * 1024 * 1024) / 80));
  const ours: number[] = [];
  const theirs: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    let bytes = 0;
    let start = 0;
    await client.shell(
      connect(),
      { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
      {
        onReady(shell) {
          // The clock starts once the shell is ready, which leaves out the login. `exec` replaces
          // the shell with `cat`, so the session ends together with the output.
          start = performance.now();
          shell.sendData(`exec cat ${file}\r`);
        },
        onShellIntegrationStatus() {},
        onOutput(text) {
          // Counts characters, which equal bytes here because the file is plain ASCII.
          bytes += text.length;
        },
        onExit() {},
        onFinished() {},
      },
    );
    ours.push(bytes / (performance.now() - start));

    const ssh = openSsh("ssh", ["-tt", destination]);
    // The first output shows that the login is over, so ssh's clock leaves it out too.
    await once(ssh.stdout!, "data");
    start = performance.now();
    bytes = 0;
    ssh.stdout!.on("data", (data: Buffer) => {
      bytes += data.length;
    });
    ssh.stdin!.write(`exec cat ${file}\r`);
    await once(ssh, "close");
    theirs.push(bytes / (performance.now() - start));
  }
  // Bytes per millisecond divided by 1000 are MB/s: 60,000,000 bytes in 300 ms give 200.
  const [own, other] = [median(ours) / 1000, median(theirs) / 1000];
  judge("a shell's output, against ssh", [own, other], { atLeast: 0.33 }, "MB/s");
}

/** How long a typed key takes to appear. */
export async function judgeEcho({ connect, openSsh }: BenchHost, client: OutOfProcessServiceClient) {
  const shell = await openShell(client, connect());
  const ssh = openSsh("ssh", ["-tt", destination]);
  const sshOutput = once(ssh.stdout!, "data");
  // `cat` throws its input away, so the "x" that comes back is the terminal's own echo. Without
  // `-icanon` the terminal would hold the keys back until a newline.
  const command = "stty -icanon; exec cat > /dev/null\r";
  shell.sendData(command);
  await sshOutput;
  ssh.stdin!.write(command);
  // Leaves time for the echo of the command itself, which would otherwise be taken for the answer
  // to the first key.
  await new Promise((resolve) => setTimeout(resolve, 500));

  const ours: number[] = [];
  const theirs: number[] = [];
  for (let key = 0; key < KEYS; key++) {
    let start = performance.now();
    // The search starts at the present end of the output, or an "x" from an earlier key would
    // match at once.
    const since = shell.output.length;
    shell.sendData("x");
    await shell.waitFor("x", since);
    ours.push(performance.now() - start);
    start = performance.now();
    const echo = once(ssh.stdout!, "data");
    ssh.stdin!.write("x");
    await echo;
    theirs.push(performance.now() - start);
  }
  shell.close();
  ssh.kill();
  await shell.done;
  const [own, other] = [median(ours), median(theirs)];
  // Both times can be tiny, so the extra millisecond keeps the ratio from being too strict: 0.8 ms
  // against 0.3 is judged as 0.8 against 1.3.
  judge("the echo of a key, against that of ssh plus 1 ms", [own, other + 1], 1);
}

/** Measures the memory of many open shells. Pages that processes share are counted once. */
export async function judgeMemory({ connect, openSsh, host }: BenchHost, client: OutOfProcessServiceClient) {
  const shells = [];
  for (let index = 0; index < SHELLS; index++) shells.push(await openShell(client, connect()));
  const programs: ChildProcess[] = [];
  for (let index = 0; index < SHELLS; index++) {
    const ssh = openSsh("ssh", ["-tt", destination]);
    await once(ssh.stdout!, "data");
    programs.push(ssh);
  }
  // One process is read for all of our shells, but one per shell for ssh. Both readings come
  // before anything is closed.
  const own = memoryOf(host.process.pid!);
  const others = programs.map((program) => memoryOf(program.pid!));
  for (const ssh of programs) ssh.kill();
  for (const shell of shells) shell.close();
  await Promise.all(shells.map(({ done }) => done));
  const total = (kind: "rss" | "pss") => others.reduce((sum, memory) => sum + memory[kind], 0);
  console.log(
    `${SHELLS} shells: ${own.rss.toFixed()} MB (${own.pss.toFixed()} proportional), ssh ${total("rss").toFixed()} MB (${total("pss").toFixed()} proportional)`,
  );
}
