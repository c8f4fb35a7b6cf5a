import { once } from "node:events";
import { chmod } from "node:fs/promises";
import { connect, createServer } from "node:net";
import { dirname } from "node:path";
import type { Dispose } from "../dispose.ts";
import { socketPathOf } from "../ipc-socket/socket-path.ts";
import { Link } from "../link/link.ts";
import { localSocketChannel } from "./local-socket-channel.ts";

/** Lets other processes of this user connect to this one under the id, and nobody else. */
export async function serveIpcSocket(id: string, onClient: (client: Link) => void): Promise<Dispose> {
  const path = socketPathOf(id);
  const server = createServer((socket) => onClient(new Link(localSocketChannel(socket))));
  const isFile = process.platform !== "win32";
  // Restrict the folder first, because a new socket is briefly open to anyone who can reach it.
  if (isFile) await chmod(dirname(path), 0o700);
  server.listen(path);
  await once(server, "listening");
  if (isFile) await chmod(path, 0o600);
  return () => server.close();
}

/** Connects to the process that serves under the id; fails when there is none. */
export async function connectIpcSocket(id: string): Promise<Link> {
  const socket = connect(socketPathOf(id));
  await once(socket, "connect");
  return new Link(localSocketChannel(socket));
}
