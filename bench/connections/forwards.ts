import { once } from "node:events";
import { type AddressInfo, createServer, connect as dial } from "node:net";
import type { PortForwardingHandle } from "#shared/connecting/service-provider.ts";
import type { OutOfProcessServiceClient } from "#shared/service-protocol/service-client.ts";
import { freePort } from "#testing/free-port.ts";
import { type BenchHost, bench, destination, median } from "./bench-host.ts";

const MEGABYTES = 500;
const ROUNDS = 5;

/** How fast a download through a forwarded port is. */
export async function judgeForward(
  { connect, openSsh }: BenchHost,
  client: OutOfProcessServiceClient,
): Promise<string> {
  const content = Buffer.alloc(MEGABYTES * 1024 * 1024, "some text\n");
  const server = createServer((socket) => socket.on("error", () => {}).end(content)).listen(0, "127.0.0.1");
  bench.after(() => server.close());
  await once(server, "listening");
  const hostPort = (server.address() as AddressInfo).port;

  const started = Promise.withResolvers<PortForwardingHandle>();
  const rule = { type: "local", port: 0, host: "127.0.0.1", hostPort } as const;
  void client.portForwarding(connect(), rule, { onStarted: started.resolve, onStopped() {} });
  const forward = await started.promise;

  const port = await freePort();
  const ssh = openSsh("ssh", ["-N", "-L", `${port}:127.0.0.1:${hostPort}`, destination]);
  while (!(await canConnect(port))) await new Promise((resolve) => setTimeout(resolve, 50));

  const [ours, theirs]: number[][] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    ours!.push(await download(forward.getBindPort()));
    theirs!.push(await download(port));
  }
  ssh.kill();
  forward.close();
  const [own, other] = [median(ours!), median(theirs!)];
  return `local forward: ${own.toFixed()} MB/s, ssh -L ${other.toFixed()} MB/s, ratio ${(own / other).toFixed(2)} (at least 0.8)`;
}

async function download(port: number): Promise<number> {
  const start = performance.now();
  const socket = dial(port, "127.0.0.1").resume();
  await once(socket, "end");
  return (MEGABYTES * 1000) / (performance.now() - start);
}

async function canConnect(port: number): Promise<boolean> {
  const socket = dial(port, "127.0.0.1");
  const result = await once(socket, "connect").then(
    () => true,
    () => false,
  );
  socket.destroy();
  return result;
}
