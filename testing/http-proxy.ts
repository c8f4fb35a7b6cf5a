import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import type { TestContext } from "node:test";

export interface HttpProxy {
  port: number;
  /** The password of the only user, "guest". */
  password: string;
  /** Where it has led to. */
  targets: string[];
  /** The port of a host that is down: whoever wants to go there gets no answer. */
  deadPort?: number;
  /** How often it has refused a login. */
  refusals: number;
  /** Ends the open connections. */
  cut(): void;
}

/** Starts an HTTP proxy that requires a login. */
export async function startHttpProxy(test: TestContext): Promise<HttpProxy> {
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.once("data", (request) => {
      const [, host, port] = /^CONNECT (\S+):(\d+) /.exec(request.toString())!;
      const login = `Basic ${Buffer.from(`guest:${proxy.password}`).toString("base64")}`;
      if (!request.includes(login)) {
        proxy.refusals++;
        socket.end("HTTP/1.1 407 Proxy Authentication Required\r\n\r\n");
        return;
      }
      proxy.targets.push(`${host}:${port}`);
      if (Number(port) === proxy.deadPort) return;
      const target = connect(Number(port), host, () => {
        socket.write("HTTP/1.1 200 Connection established\r\n\r\n");
        socket.pipe(target).pipe(socket);
      });
      target.on("error", () => socket.destroy()).on("close", () => socket.destroy());
      socket.on("close", () => target.destroy());
    });
    socket.on("error", () => {}).on("close", () => sockets.delete(socket));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const proxy: HttpProxy = {
    port: (server.address() as AddressInfo).port,
    password: "open",
    targets: [],
    refusals: 0,
    cut() {
      for (const socket of sockets) socket.destroy();
    },
  };
  test.after(() => {
    server.close();
    proxy.cut();
  });
  return proxy;
}
