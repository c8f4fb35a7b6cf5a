import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import type { TestContext } from "node:test";

export interface TcpRelay {
  port: number;
  /** Ends the open connections as a pulled cable would. New ones are still taken. */
  cut(): void;
  /** Lets nothing arrive any more on the open connections, as before a computer notices that its cable is out. */
  unplug(): void;
  /** Like `cut`, but also ends every new connection until `release`. */
  refuse(): void;
  /** Settles once so many further bytes have passed, in either direction, and holds back all that follows. */
  holdAfter(bytes: number): Promise<void>;
  /** Lets everything pass again. */
  release(): void;
  /** Leads new connections to another port. */
  redirect(port: number): void;
}

/** Stands between a client and a port of this machine. With `delayMs` it is a distant line, each way. */
export async function startTcpRelay(test: TestContext, targetPort: number, delayMs = 0): Promise<TcpRelay> {
  const sockets = new Set<Socket>();
  let hold: { bytesLeft: number; reached: () => void } | undefined;
  let isRefusing = false;
  const unplugged = new WeakSet<Socket>();
  let currentPort = targetPort;

  const pass = (from: Socket, to: Socket) => {
    const later = (work: () => void) => (delayMs > 0 ? setTimeout(work, delayMs) : work());
    sockets.add(from.setNoDelay(true));
    from.on("data", (data) => {
      later(() => unplugged.has(from) || to.write(data));
      if (!hold) return;
      hold.bytesLeft -= data.length;
      if (hold.bytesLeft > 0) return;
      from.pause();
      hold.reached();
    });
    from.on("error", () => {});
    from.on("close", () => {
      sockets.delete(from);
      later(() => to.end());
    });
  };
  const server = createServer((client) => {
    if (isRefusing) return void client.destroy();
    const target = connect(currentPort, "127.0.0.1");
    pass(client, target);
    pass(target, client);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");

  const cut = () => {
    hold = undefined;
    for (const socket of sockets) socket.destroy();
  };
  test.after(() => {
    server.close();
    cut();
  });
  return {
    port: (server.address() as AddressInfo).port,
    cut,
    unplug() {
      for (const socket of sockets) unplugged.add(socket);
    },
    refuse() {
      isRefusing = true;
      cut();
    },
    holdAfter: (bytes) =>
      new Promise((reached) => {
        hold = { bytesLeft: bytes, reached };
      }),
    release() {
      isRefusing = false;
      hold = undefined;
      for (const socket of sockets) socket.resume();
    },
    redirect(port) {
      currentPort = port;
    },
  };
}
