import { setImmediate as nextTurn } from "node:timers/promises";
import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { PtyOptions, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { NO_SESSION_LOGS, type SessionLogData } from "#shared/connecting/session-log-data.ts";
import { endpoints } from "#shared/endpoints.ts";
import { logger } from "#shared/logger/logger.ts";
import { DISABLE_ALT_BUFFER, DISABLE_MOUSE_EVENTS, HIDE_CURSOR } from "#shared/terminal/control-sequences.ts";

/** On the normal screen, leaving the alternate one moves the cursor to where it was last saved; so it is saved first. */
const LEAVE_PROGRAM = `\x1b7${DISABLE_ALT_BUFFER}${DISABLE_MOUSE_EVENTS}`;
/** Before a reconnect the terminal leaves the program that was cut off, and begins a new line. */
const BETWEEN_RECORDINGS = Buffer.from(`${LEAVE_PROGRAM}\x1b[0m\r\n`);

/** Replays recordings through a shell that takes no input, no faster than the terminal draws. */
export class SessionLogShellProvider {
  #replays = new Set<AbortController>();

  async shell(connection: Connection, _ptyOptions: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { delegate, sessionLogData, signal } = connection;
    if (!sessionLogData) return delegate.onError(NO_SESSION_LOGS);
    const replay = new AbortController();
    const closed = new Promise<void>((resolve) => onAbortSignal(replay.signal, () => resolve()));
    const close = () => replay.abort();
    const forgetAbort = onAbortSignal(signal, close);
    this.#replays.add(replay);

    callbacks.onReady(
      {
        getType: async () => null,
        sendData() {},
        sendBinary() {},
        sendSize() {},
        close,
        setupShellIntegration: async () => false,
      },
      { status: "unknown" },
    );
    callbacks.onShellIntegrationStatus({ type: "skipped" });
    await nextTurn();
    for await (const text of readText(sessionLogData)) {
      if (replay.signal.aborted) break;
      await untilDrawn(callbacks.onOutput(text), replay.signal);
    }

    await closed;
    await nextTurn();
    forgetAbort();
    this.#replays.delete(replay);
    callbacks.onFinished();
    delegate.onDisconnect();
  }

  closeAllServices(): void {
    for (const replay of this.#replays) replay.abort();
  }
}

/** A terminal that has been closed never reports that it has drawn. */
async function untilDrawn(drawn: void | Promise<void>, closed: AbortSignal): Promise<void> {
  if (!drawn) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const forgetAbort = onAbortSignal(closed, () => resolve());
  await Promise.race([drawn, promise]).finally(forgetAbort);
}

/** What the terminal is to show: the recording as far as it can be read, and why the rest cannot. */
async function* readText({ name, secretKey }: SessionLogData): AsyncGenerator<string> {
  if (!secretKey) {
    yield `We couldn't decrypt this session log. Please contact us at ${endpoints.supportEmail}.`;
    return;
  }
  // One decoder for all chunks, because a character may lie across two of them.
  const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
  try {
    const log = { path: sessionLogPath(name), key: Buffer.from(secretKey, "base64") };
    for await (const chunk of readSessionLog({ ...log, separator: BETWEEN_RECORDINGS })) {
      if (chunk.length > 0) yield decoder.decode(chunk, { stream: true });
    }
    yield decoder.decode() + LEAVE_PROGRAM + HIDE_CURSOR;
  } catch (error) {
    logger.exception(`Unexpected error during session logs decoding: ${error}`, error);
    yield `${LEAVE_PROGRAM}${HIDE_CURSOR}\x1b[0m\r\n\n${error}`;
  }
}
