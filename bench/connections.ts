// Compares connections with OpenSSH's own programs on the same server:
// node bench/connections.ts [forward|output|echo|memory]

import { judgeForward } from "./connections/forwards.ts";
import { judgeEcho, judgeMemory, judgeShellOutput } from "./connections/shells.ts";
import { cleanUp, startBenchHost } from "./support/bench-host.ts";

/**
 * The keys are the names accepted on the command line, and their order here is the order of the
 * runs, whatever order the arguments have.
 */
const judges = { forward: judgeForward, output: judgeShellOutput, echo: judgeEcho, memory: judgeMemory };
const chosen = process.argv.slice(2);

const benchHost = await startBenchHost();
try {
  const { client } = await benchHost.host.connect();
  for (const [name, judge] of Object.entries(judges)) {
    if (chosen.length === 0 || chosen.includes(name)) await judge(benchHost, client);
  }
} finally {
  // Runs even when a judge throws. The error then carries on, so the exit below is reached only
  // after success.
  await cleanUp();
}
process.exit();
