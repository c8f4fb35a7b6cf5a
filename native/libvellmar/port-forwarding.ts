import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net";
import type { Client, ClientChannel } from "ssh2";
import { failureOf } from "#shared/failure.ts";
import { acceptSocks } from "./socks-server.ts";

export interface ForwardingRule {
  /** Where to listen, "*" for all addresses; port 0 lets the system choose. */
  bindAddress: string;
  port: number;
  /** Where to connect to. */
  host: string;
  hostPort: number;
  /** Called with the reason when the server cannot connect to the target. */
  onUnreachable?(reason: string): void;
  /** Called with the target when the server does not allow connections to it. */
  onForbidden?(target: string): void;
}

/** A port that is open until it is closed, or the connection behind it has ended. */
export interface Forward {
  readonly bindAddress: string;
  readonly bindPort: number;
  readonly closed: Promise<void>;
  close(): void;
}

/** Listens locally and connects from the server's side. */
export function forwardLocalPort(client: Client, rule: ForwardingRule): Promise<Forward> {
  return listen(rule, async (socket) => {
    try {
      join(socket, await openChannel(client, rule, socket, rule.host, rule.hostPort));
    } catch (error) {
      rule.onUnreachable?.(explainRefusal(error));
      throw error;
    }
  });
}

/** Listens locally as a SOCKS proxy: each client names the host that it wants to reach from the server's side. */
export function forwardDynamicPort(
  client: Client,
  rule: Omit<ForwardingRule, "host" | "hostPort">,
): Promise<Forward> {
  return listen(rule, async (socket) => {
    const channel = await acceptSocks(socket, (host, port) => openChannel(client, rule, socket, host, port));
    if (channel) join(socket, channel);
  });
}

/** Listens on the server's side and connects from this machine. */
export async function forwardRemotePort(client: Client, rule: ForwardingRule): Promise<Forward> {
  const { bindAddress, port, host, hostPort } = rule;
  const bindPort = await new Promise<number>((resolve, reject) =>
    client.forwardIn(bindAddress, port, (error, boundPort) =>
      error ? reject(new Error(`The server can not listen on ${bindAddress}:${port}`)) : resolve(boundPort),
    ),
  );
  const sockets = new Set<Socket>();
  const accept = (...[{ destIP, destPort }, open, reject]: Parameters<TcpConnectionListener>) => {
    if (destIP !== bindAddress || destPort !== bindPort) return;
    const socket = connect({ host, port: hostPort, allowHalfOpen: true, noDelay: true });
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
    once(socket, "connect").then(() => join(socket, open()), reject);
  };
  client.on("tcp connection", accept);
  const { promise: closed, resolve } = Promise.withResolvers<void>();
  return {
    bindAddress,
    bindPort,
    closed,
    close() {
      client.off("tcp connection", accept);
      // The error also aborts connections that are still being opened on the server's side.
      for (const socket of sockets) socket.destroy(new Error("The forward was closed"));
      try {
        client.unforwardIn(bindAddress, bindPort);
      } catch {
        // The connection has ended, and the server's port with it.
      }
      resolve();
    },
  };
}

type TcpConnectionListener = (
  details: { destIP: string; destPort: number },
  accept: () => ClientChannel,
  reject: () => void,
) => void;

async function listen(
  { bindAddress, port }: Pick<ForwardingRule, "bindAddress" | "port">,
  serve: (socket: Socket) => Promise<void>,
): Promise<Forward> {
  if (bindAddress.toLowerCase() === "localhost") {
    const forward = await listen({ bindAddress: "127.0.0.1", port }, serve);
    try {
      // Some programs only try the first address that the name stands for.
      const other = await listen({ bindAddress: "::1", port: forward.bindPort }, serve);
      void forward.closed.then(() => other.close());
    } catch (error) {
      if (!isWithoutAddress((error as Error).cause)) {
        forward.close();
        throw error;
      }
    }
    return forward;
  }
  const sockets = new Set<Socket>();
  const server = createServer({ allowHalfOpen: true, pauseOnConnect: true, noDelay: true }, (socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket)).on("error", () => {});
    // If the server cannot reach the target, the socket is closed, as it would be without a forward.
    serve(socket).catch(() => socket.destroy());
  });
  await startListening(server, port, bindAddress);
  const address = server.address() as AddressInfo;
  const { promise: closed, resolve } = Promise.withResolvers<void>();
  return {
    bindAddress: address.address,
    bindPort: address.port,
    closed,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
      resolve();
    },
  };
}

/** Not every machine has IPv6. */
const isWithoutAddress = (error: unknown): boolean =>
  ["EADDRNOTAVAIL", "EAFNOSUPPORT"].includes((error as NodeJS.ErrnoException).code ?? "");

function startListening(server: Server, port: number, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      const reasons: Record<string, string> = {
        EADDRINUSE: `Port ${port} is already in use`,
        EACCES: `Port ${port} needs the rights of an administrator`,
        EADDRNOTAVAIL: `This machine does not have the address ${address}`,
      };
      reject(new Error(reasons[error.code ?? ""] ?? error.message, { cause: error }));
    });
    server.listen({ port, host: address === "*" ? undefined : address }, resolve);
  });
}

function openChannel(
  client: Client,
  { onForbidden }: Pick<ForwardingRule, "onForbidden">,
  { remoteAddress, remotePort }: Socket,
  host: string,
  port: number,
) {
  return new Promise<ClientChannel>((resolve, reject) =>
    client.forwardOut(remoteAddress ?? "127.0.0.1", remotePort ?? 0, host, port, (error, channel) => {
      if (!error) return resolve(channel);
      if ((error as ChannelError).reason === NOT_ALLOWED) onForbidden?.(`${host}:${port}`);
      reject(error);
    }),
  );
}

type ChannelError = Error & { reason?: number };
const NOT_ALLOWED = 1;

function explainRefusal(error: unknown): string {
  const { message, reason } = failureOf<ChannelError>(error);
  if (reason === NOT_ALLOWED) return "The server does not forward connections";
  return message.replace("(SSH) Channel open failure: ", "");
}

function join(socket: Socket, channel: ClientChannel): void {
  channel.on("error", () => {}).once("close", () => socket.destroySoon());
  socket.on("error", () => {}).once("close", () => channel.destroy());
  socket.pipe(channel).pipe(socket);
}
