/*
 * Compares the client's three types of port forward with the matching options of `ssh`, by
 * fetching long and short answers from one loopback server. `judgeForward` starts that server and
 * passes each type to `judgeType`, which keeps both tunnels open side by side. A `Route` hides how
 * a socket gets through a tunnel, so `fetchOne` and `fetchMany` treat both sides alike. The order
 * of the steps matters for memory, because the connections made before and between the two
 * readings have to add up to the counts in the message.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, connect as dial, type Socket } from "node:net";
import type { PortForwarding, PortForwardingHandle } from "#shared/connecting/service-provider.ts";
import type { OutOfProcessServiceClient } from "#shared/service-protocol/service-client.ts";
import { freePort, isPortOpen } from "#testing/free-port.ts";
import { type BenchHost, bench, destination, memoryOf } from "../support/bench-host.ts";
import { compare, judge } from "../support/judge.ts";

const MEGABYTES = 300;
const ROUNDS = 7;
const SHORT_CONNECTIONS = 2000;
const MANY_CONNECTIONS = 20_000;
const AT_ONCE = 50;
const flags = { local: "-L", remote: "-R", dynamic: "-D" } as const;

/** Opens a connection to the benchmark's server through a tunnel. */
type Route = () => Promise<Socket>;

/** How fast downloads and short connections are through each type of forward, and whether they leak memory. */
export async function judgeForward(benchHost: BenchHost, client: OutOfProcessServiceClient): Promise<void> {
  const content = Buffer.alloc(MEGABYTES * 1024 * 1024, "some text\n");
  // The first chunk of a connection decides the answer, and `end` closes the connection after it,
  // which is what `fetchOne` waits for. Without the error listener, a reset connection would end
  // the whole process.
  const server = createServer((socket) =>
    socket
      .on("error", () => {})
      .once("data", (wish) => socket.end(String(wish) === "all" ? content : "hello")),
  ).listen(0, "127.0.0.1");
  bench.after(() => server.close());
  await once(server, "listening");
  const hostPort = (server.address() as AddressInfo).port;

  for (const type of ["local", "remote", "dynamic"] as const) {
    await judgeType(benchHost, client, { type, port: 0, host: "127.0.0.1", hostPort });
  }
}

async function judgeType(
  { connect, openSsh, host }: BenchHost,
  client: OutOfProcessServiceClient,
  rule: PortForwarding,
): Promise<void> {
  const { type, hostPort } = rule;
  const started = Promise.withResolvers<PortForwardingHandle>();
  void client.portForwarding(connect(), rule, { onStarted: started.resolve, onStopped() {} });
  const forward = await started.promise;
  const port = await freePort();
  const target = type === "dynamic" ? "" : `:127.0.0.1:${hostPort}`;
  const ssh = openSsh("ssh", ["-N", flags[type], `${port}${target}`, destination]);
  bench.after(() => ssh.kill());
  // With `-N` ssh runs no command whose output could show that it is ready, so the port is tried
  // every 50 ms.
  while (!(await isPortOpen(port))) await new Promise((resolve) => setTimeout(resolve, 50));

  // A plain socket can be returned before it is connected, since Node queues what is written until
  // then. The SOCKS route has to finish its handshake first.
  const routeOver = (opened: number): Route =>
    type === "dynamic" ? () => dialSocks(opened, hostPort!) : async () => dial(opened, "127.0.0.1");
  const [ours, theirs] = [routeOver(forward.getBindPort()), routeOver(port)];
  const compareRoutes = (work: (route: Route) => Promise<void>) =>
    compare(
      () => work(ours),
      () => work(theirs),
      { roundCount: ROUNDS },
    );

  const rival = `ssh ${flags[type]}`;
  // These connections come before the first reading, so that memory taken up at the start does not
  // look like a leak.
  await fetchMany(ours, SHORT_CONNECTIONS);
  const before = memoryOf(host.process.pid!).rss;
  const times = await compareRoutes((route) => fetchMany(route, SHORT_CONNECTIONS));
  judge(`${SHORT_CONNECTIONS} short connections, against ${rival}`, times, 1.5);

  // Fills up the total: the first 2,000 and seven rounds of 2,000 make 16,000, so 4,000 remain.
  await fetchMany(ours, MANY_CONNECTIONS - (ROUNDS + 1) * SHORT_CONNECTIONS);
  const after = memoryOf(host.process.pid!).rss;
  judge(
    `${type} forward: memory after ${MANY_CONNECTIONS}, against ${SHORT_CONNECTIONS}`,
    [after, before],
    1.2,
    "MB",
  );

  const [ownLarge, otherLarge] = await compareRoutes((route) =>
    fetchOne(route, "all", MEGABYTES * 1024 * 1024),
  );
  // 300 MB in 1,500 ms are 200 MB/s. Here more is better, hence the lower limit below.
  const speed = (ms: number) => (MEGABYTES * 1000) / ms;
  judge(`a download, against ${rival}`, [speed(ownLarge), speed(otherLarge)], { atLeast: 0.8 }, "MB/s");
  ssh.kill();
  forward.close();
}

async function fetchOne(route: Route, wish: string, size: number): Promise<void> {
  const socket = await route();
  let received = 0;
  // This listener also sets the stream flowing. Without it, `end` would never be emitted.
  socket.on("data", ({ length }) => {
    received += length;
  });
  socket.write(wish);
  await once(socket, "end");
  if (received !== size) throw new Error(`${received} of ${size} bytes arrived`);
}

async function fetchMany(route: Route, count: number): Promise<void> {
  const fetchInTurn = async () => {
    // Each of the 50 workers fetches its share in turn: 40 times for a count of 2,000. A count
    // that 50 does not divide is rounded up.
    for (let done = 0; done < count / AT_ONCE; done++) await fetchOne(route, "little", "hello".length);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, fetchInTurn));
}

/** Asks a SOCKS 5 proxy, without a login, for a port of the loopback address. */
async function dialSocks(proxyPort: number, port: number): Promise<Socket> {
  const socket = dial(proxyPort, "127.0.0.1");
  socket.write(Uint8Array.of(5, 1, 0));
  await once(socket, "data");
  // Asks for a connection to an IPv4 address. The port goes high byte first, so 5432 becomes 21
  // and 56. The benchmark's server stays silent until it gets a wish, so none of its answer can be
  // lost along with the proxy's reply.
  socket.write(Uint8Array.of(5, 1, 0, 1, 127, 0, 0, 1, port >> 8, port & 255));
  await once(socket, "data");
  return socket;
}
