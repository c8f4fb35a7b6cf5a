// Compares connections with OpenSSH's own programs on the same server: node bench/connections.ts
import { cleanUp, startBenchHost } from "./connections/bench-host.ts";
import { judgeForward } from "./connections/forwards.ts";
import { judgeEcho, judgeMemory, judgeShellOutput } from "./connections/shells.ts";

const benchHost = await startBenchHost();
const { client } = await benchHost.host.connect();
const judges = [judgeForward, judgeShellOutput, judgeEcho, judgeMemory];
for (const judge of judges) console.log(await judge(benchHost, client));
await cleanUp();
process.exit();
