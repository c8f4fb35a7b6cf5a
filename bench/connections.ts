// Judges connections against OpenSSH's own programs on the same server: node bench/connections.ts
import { cleanUp, startBenchHost } from "./connections/bench-host.ts";
import { judgeEcho, judgeMemory, judgeShellOutput } from "./connections/shells.ts";

const benchHost = await startBenchHost();
const { client } = await benchHost.host.connect();
for (const judge of [judgeShellOutput, judgeEcho, judgeMemory]) console.log(await judge(benchHost, client));
await cleanUp();
process.exit();
