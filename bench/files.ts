// Judges copies and listings against OpenSSH's `sftp` on the same server: node bench/files.ts [copies|memory|screen]

import { judgeCopies, judgeCopyMemory } from "./files/copies.ts";
import { judgeScreen } from "./files/screen.ts";
import { cleanUp, startBenchHost } from "./support/bench-host.ts";

const judges = { copies: judgeCopies, memory: judgeCopyMemory, screen: judgeScreen };
const chosen = process.argv.slice(2);

const benchHost = await startBenchHost();
try {
  for (const [name, judge] of Object.entries(judges)) {
    if (chosen.length === 0 || chosen.includes(name)) await judge(benchHost);
  }
} finally {
  await cleanUp();
}
process.exit();
