import { once } from "node:events";
import { rmSync, truncateSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { json, text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { type Failure, failureOf } from "#shared/failure.ts";

/** An instance that is starting or exiting is unreachable for a moment; a hung one stays unreachable. */
const OTHER_INSTANCE_PATIENCE_MS = 15_000;
const RETRY_MS = 50;
const TAKEN = "taken";
/** Exiting can last: changed files are still sent to their hosts. */
const EXITING = "exiting";
/** SQLITE_CORRUPT and SQLITE_NOTADB. */
const garbledCodes = [11, 26];

export interface InstanceLock {
  /** False while this instance is exiting: a new launch then waits for that and runs itself. */
  takesArguments: boolean;
  /** Reports the arguments of every later launch, including those before the first listener. */
  onSecondInstance(listener: (args: string[]) => void): void;
  release(): void;
}

/**
 * Makes sure that only one instance runs per user data folder. Returns the lock if this process is that instance,
 * or undefined after handing the arguments to the running one.
 */
export async function takeInstanceLock(
  userDataPath: string,
  args: string[],
): Promise<InstanceLock | undefined> {
  const socketPath =
    process.platform === "win32"
      ? `\\\\.\\pipe\\${userDataPath.replaceAll("\\", "/")}`
      : join(userDataPath, "instance");
  let patienceEnds = Date.now() + OTHER_INSTANCE_PATIENCE_MS;
  while (Date.now() < patienceEnds) {
    const lock = tryLock(join(userDataPath, "instance.lock"));
    if (lock) return listen(socketPath, lock);
    const answer = await handOver(socketPath, args);
    if (answer === TAKEN) return undefined;
    if (answer === EXITING) patienceEnds = Date.now() + OTHER_INSTANCE_PATIENCE_MS;
    await sleep(RETRY_MS);
  }
  throw new Error("Another instance runs on the same folder, but doesn't answer.");
}

/** A database lock is released with its process, however that exits; a socket or a file would stay behind. */
function tryLock(path: string): DatabaseSync | undefined {
  let database: DatabaseSync | undefined;
  try {
    database = new DatabaseSync(path, { timeout: 0 });
    database.exec("BEGIN EXCLUSIVE");
    return database;
  } catch (error) {
    database?.close();
    const { message, errcode = 0 } = failureOf<Failure & { errcode?: number }>(error);
    if (message === "database is locked") return undefined;
    if (!garbledCodes.includes(errcode)) throw new Error(`${path} cannot be locked.`, { cause: error });
    // Emptied for the next try, not replaced: two starts at once must still lock the same file.
    truncateSync(path);
    return undefined;
  }
}

async function listen(path: string, lock: DatabaseSync): Promise<InstanceLock> {
  // Left over by an instance that was killed.
  if (process.platform !== "win32") rmSync(path, { force: true });
  const server = createServer({ allowHalfOpen: true }).listen(path);
  await once(server, "listening");
  server.unref();

  let listener: ((args: string[]) => void) | undefined;
  const early: string[][] = [];
  const instance: InstanceLock = {
    takesArguments: true,
    onSecondInstance(taken) {
      listener = taken;
      for (const args of early.splice(0)) taken(args);
    },
    release() {
      server.close();
      lock.close();
    },
  };
  server.on("connection", async (socket: Socket) => {
    socket.on("error", () => socket.destroy());
    try {
      // The socket must stay open for the reply.
      const args = await json(socket.iterator({ destroyOnReturn: false }));
      const areArguments = Array.isArray(args) && args.every((arg) => typeof arg === "string");
      if (!areArguments) throw new TypeError();
      if (!instance.takesArguments) return void socket.end(EXITING);
      socket.end(TAKEN);
      if (listener) listener(args);
      else early.push(args);
    } catch {
      socket.destroy();
    }
  });
  return instance;
}

/** What the other instance answers, if it does. */
async function handOver(path: string, args: string[]): Promise<string | undefined> {
  const socket = connect({ path, allowHalfOpen: true });
  socket.setTimeout(OTHER_INSTANCE_PATIENCE_MS, () => socket.destroy());
  socket.end(JSON.stringify(args));
  try {
    return await text(socket);
  } catch {
    return undefined;
  }
}
