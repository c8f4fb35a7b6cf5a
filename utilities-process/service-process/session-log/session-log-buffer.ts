import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import { SessionLogWriter } from "#native/libvellmar/session-log-writer.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { SessionLogData } from "#shared/connecting/session-log-data.ts";
import { hasCode } from "#shared/failure.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";

/** How much output is buffered until it is decided whether the recording is kept. */
const SESSION_LOG_BUFFER_LIMIT = 5 * 1024 * 1024;

/**
 * Buffers a session's output until it is decided to keep the recording, then writes it and everything that follows.
 */
export class SessionLogBuffer {
  #connection: Connection & { sessionLogData: SessionLogData };
  #isReconnect: boolean;
  #writer: SessionLogWriter | undefined;
  #bufferedChunks: Uint8Array[] = [];
  #bufferedBytes = 0;
  #overflowed = false;
  #finished: Promise<void> | undefined;
  #registeredAt = Date.now();

  constructor(connection: Connection & { sessionLogData: SessionLogData }, isReconnect: boolean) {
    this.#connection = connection;
    this.#isReconnect = isReconnect;
  }

  get logContext() {
    const { id, protocol } = this.#connection;
    const msSinceRegister = Date.now() - this.#registeredAt;
    return { extra: { connectionId: id, protocol, isReconnect: this.#isReconnect, msSinceRegister } };
  }

  /** If this returns a promise, the caller should wait for it before appending more. */
  append(chunk: Uint8Array): void | Promise<void> {
    if (this.#writer) return this.#writer.append(chunk);
    if (this.#overflowed || this.#finished) return;
    if (this.#bufferedBytes + chunk.length <= SESSION_LOG_BUFFER_LIMIT) {
      this.#bufferedChunks.push(chunk);
      this.#bufferedBytes += chunk.length;
      return;
    }
    this.#overflowed = true;
    logger.exception(
      "Session log buffer overflowed before keep; dropping output",
      new Error(`exceeded ${SESSION_LOG_BUFFER_LIMIT} bytes`),
      this.logContext,
    );
  }

  /** Keeps the recording and starts writing it. */
  start(): void {
    if (this.#finished || this.#writer) return;
    const { name, secretKey } = this.#connection.sessionLogData;
    invariant(secretKey);
    this.#writer = new SessionLogWriter({
      path: sessionLogPath(name),
      key: Buffer.from(secretKey, "base64"),
    });
    // A disk that runs full ends the recording at once, while the session goes on.
    this.#writer.finished.catch(() => this.end());
    for (const chunk of this.#bufferedChunks) void this.#writer.append(chunk);
    this.#clearBuffer();
  }

  /** Resolves when the recording, if it was kept, is on disk and the connection's delegate has been told. */
  end(): Promise<void> {
    this.#clearBuffer();
    this.#finished ??= this.#finish();
    return this.#finished;
  }

  async #finish(): Promise<void> {
    const writer = this.#writer;
    this.#writer = undefined;
    if (!writer) return;
    let failure: string | undefined;
    try {
      await writer.end();
    } catch (error) {
      logger.exception("Failed to write a session log", error, this.logContext);
      const isDiskFull = hasCode(error, "ENOSPC", "EDQUOT");
      failure = isDiskFull ? "There is not enough free disk space." : "The log could not be written.";
    }
    // The log counts as finished after a failure, too, since what has reached the disk can be read.
    this.#connection.delegate.onSessionLogFinishedWriting(failure);
  }

  discard(): Promise<void> {
    if (this.#writer) {
      logger.exception(
        "Session log discarded with an open writer",
        new Error("discarded with an open writer"),
        this.logContext,
      );
    }
    return this.end();
  }

  #clearBuffer(): void {
    this.#bufferedChunks = [];
    this.#bufferedBytes = 0;
  }
}
