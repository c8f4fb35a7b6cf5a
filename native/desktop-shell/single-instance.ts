import { once } from "node:events";
import { rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";

/** A running instance answers at once; one that hangs must not keep the user from starting. */
const HAND_OVER_PATIENCE_MS = 5000;

export interface InstanceLock {
  /** Tells the arguments of every further start; those that came before the first listener too. */
  onSecondInstance(listener: (args: string[]) => void): void;
  release(): void;
}

/**
 * Makes sure that one instance runs on a user-data folder: either this process is it from now on, or its
 * arguments have been handed to the one that runs, and nothing is given back.
 */
export async function takeInstanceLock(
  userDataPath: string,
  args: string[],
): Promise<InstanceLock | undefined> {
  const path =
    process.platform === "win32"
      ? `\\\\.\\pipe\\${userDataPath.replaceAll("\\", "/")}`
      : join(userDataPath, "instance");
  while (true) {
    const server = createServer({ allowHalfOpen: true });
    const isOurs = await listen(server, path);
    if (isOurs) return serve(server);
    if (await handOver(path, args)) return undefined;
    // Left over by an instance that was killed. On Windows, a pipe goes with its process.
    rmSync(path, { force: true });
  }
}

async function listen(server: Server, path: string): Promise<boolean> {
  try {
    server.listen(path);
    await once(server, "listening");
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return false;
    throw error;
  }
}

function serve(server: Server): InstanceLock {
  let listener: ((args: string[]) => void) | undefined;
  const early: string[][] = [];
  server.on("connection", async (socket: Socket) => {
    socket.on("error", () => socket.destroy());
    try {
      const args = await json(socket);
      socket.end("taken");
      if (!Array.isArray(args) || !args.every((arg) => typeof arg === "string")) return;
      if (listener) listener(args);
      else early.push(args);
    } catch {
      socket.destroy();
    }
  });
  server.unref();
  return {
    onSecondInstance(taken) {
      listener = taken;
      for (const args of early.splice(0)) taken(args);
    },
    release: () => void server.close(),
  };
}

/** True when the other instance has taken the arguments, false when nobody is there. */
async function handOver(path: string, args: string[]): Promise<boolean> {
  const socket = connect({ path, allowHalfOpen: true });
  try {
    await once(socket, "connect");
  } catch {
    return false;
  }
  socket.end(JSON.stringify(args));
  socket.setTimeout(HAND_OVER_PATIENCE_MS, () => socket.destroy());
  socket.resume();
  await once(socket, "close").catch(() => {});
  return true;
}
