import { rm } from "node:fs/promises";
import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { hasSessionLogData } from "#shared/connecting/session-log-data.ts";
import { logger } from "#shared/logger/logger.ts";
import { SessionLogBuffer } from "./session-log-buffer.ts";

/** Takes the output of one session. */
export interface SessionLog {
  /** If this returns a promise, the caller should wait for it before appending more. */
  append(chunk: Uint8Array): void | Promise<void>;
  /** Call this when the session has ended. Resolves when its log is complete and the delegate has been told. */
  end(): Promise<void>;
}

const noLog: SessionLog = { append() {}, async end() {} };

/** The recordings of a host's running sessions, by the name of the log. */
export class SessionLogRegistry {
  #buffers = new Map<string, SessionLogBuffer>();
  #logFileNames = new Set<string>();

  /** Begins a recording, if the connection has a log. A reconnected session ends the previous recording. */
  register(connection: Connection): SessionLog {
    if (!hasSessionLogData(connection)) return noLog;
    const { name } = connection.sessionLogData;
    const buffer = new SessionLogBuffer(connection, this.#logFileNames.has(name));
    void this.#buffers.get(name)?.end();
    this.#logFileNames.add(name);
    this.#buffers.set(name, buffer);
    return {
      append: (chunk) => buffer.append(chunk),
      end: () => {
        if (this.#buffers.get(name) === buffer) this.#buffers.delete(name);
        return buffer.end();
      },
    };
  }

  keep(connection: Connection): void {
    if (!hasSessionLogData(connection)) return;
    const buffer = this.#buffers.get(connection.sessionLogData.name);
    if (buffer) buffer.start();
    else logger.info("session log kept with no buffer");
  }

  async discard(connection: Connection, { isErased }: { isErased: boolean }): Promise<void> {
    if (!hasSessionLogData(connection)) return;
    const { name } = connection.sessionLogData;
    const buffer = this.#buffers.get(name);
    this.#buffers.delete(name);
    await buffer?.discard();
    if (!isErased) return;
    await rm(sessionLogPath(name), { force: true }).catch((error) =>
      logger.exception("A session log could not be erased", error),
    );
  }
}
