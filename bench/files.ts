// Judges copies and listings against OpenSSH's `sftp` on the same server: node bench/files.ts
import { cleanUp, startBenchHost } from "./connections/bench-host.ts";
import { judgeCopies, judgeCopyMemory } from "./files/copies.ts";

const benchHost = await startBenchHost();
for (const judge of [judgeCopies, judgeCopyMemory]) await judge(benchHost);
await cleanUp();
process.exit();
