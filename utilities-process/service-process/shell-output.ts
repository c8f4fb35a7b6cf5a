import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionError, SESSION_ENDED } from "#shared/connecting/connection-error.ts";
import type { ShellCallbacks } from "#shared/connecting/service-provider.ts";
import type { Dispose } from "#shared/dispose.ts";
import { type CharsetDecoder, getCharsetDecoder } from "./charsets.ts";
import type { SessionLog, SessionLogRegistry } from "./session-log/session-log-registry.ts";

/** Where the output of a shell is read from. */
interface OutputSource {
  pause(): void;
  resume(): void;
}

/** Observes the output before it is passed to the terminal. */
interface OutputObserver {
  next(text: string): void;
  /** The connection broke off. */
  error?(): void;
  complete?(): void;
}

/** The type of errors that mean no or a lost connection. */
const CONNECTION_LOST = 1;

/** At most this much is held back; then the source is paused. */
const MAX_HELD_CHARACTERS = 1_000_000;

/**
 * Decodes a shell's output, records it and passes it to the caller. The source is paused while the caller or the
 * disk is behind.
 */
export class ShellOutput {
  #decoder: CharsetDecoder;
  #log: SessionLog;
  #source: OutputSource;
  #onOutput: ShellCallbacks["onOutput"];
  #observers = new Set<OutputObserver>();
  #unsettled = 0;
  #held: { text: string; released: PromiseWithResolvers<void> } | undefined;
  #holders = new Set<symbol>();

  constructor({
    connection,
    charset,
    sessionLogs,
    source,
    onOutput,
  }: {
    connection: Connection;
    charset: string;
    sessionLogs: SessionLogRegistry;
    source: OutputSource;
    onOutput: ShellCallbacks["onOutput"];
  }) {
    this.#decoder = getCharsetDecoder(charset);
    this.#log = sessionLogs.register(connection);
    this.#source = source;
    this.#onOutput = onOutput;
  }

  write(bytes: Uint8Array): void {
    this.#pass(this.#decoder.write(bytes));
  }

  /** Call this when the shell has ended or, with an error, was lost. Resolves when the log is complete. */
  end(error?: Error): Promise<void> {
    this.#pass(this.#decoder.end());
    this.#release();
    for (const observer of [...this.#observers]) {
      if (error) observer.error?.();
      else observer.complete?.();
    }
    this.#observers.clear();
    return this.#log.end();
  }

  watch(observer: OutputObserver): Dispose {
    this.#observers.add(observer);
    return () => this.#observers.delete(observer);
  }

  /** Holds output back until each function that was returned is called, then delivers it in one piece. */
  hold(): Dispose {
    const holder = Symbol();
    this.#holders.add(holder);
    this.#held ??= { text: "", released: Promise.withResolvers() };
    return () => {
      if (this.#holders.delete(holder) && this.#holders.size === 0) this.#release();
    };
  }

  #pass(text: string): void {
    if (!text) return;
    this.#waitFor(this.#log.append(Buffer.from(text)));
    for (const observer of [...this.#observers]) observer.next(text);
    if (!this.#held) {
      this.#waitFor(this.#onOutput(text));
      return;
    }
    this.#held.text += text;
    if (this.#held.text.length > MAX_HELD_CHARACTERS) this.#waitFor(this.#held.released.promise);
  }

  #release(): void {
    const held = this.#held;
    this.#held = undefined;
    held?.released.resolve();
    if (held?.text) this.#waitFor(this.#onOutput(held.text));
  }

  #waitFor(taken: void | Promise<void>): void {
    if (!taken) return;
    if (this.#unsettled++ === 0) this.#source.pause();
    const goOn = () => {
      if (--this.#unsettled === 0) this.#source.resume();
    };
    taken.then(goOn, goOn);
  }
}

/** The failure to report when a session has ended without its user's doing. Its text stays: it may say why. */
export const endedUnasked = (message = "The server has ended the session") =>
  new ConnectionError(message, { type: SESSION_ENDED });

/** Reports to all parties that a shell has ended, and how. Resolves when its log is complete. */
export async function finishShell({
  connection: { delegate, displayLabel },
  output,
  callbacks,
  failure,
  reason,
}: {
  connection: Connection;
  output: ShellOutput;
  callbacks: ShellCallbacks;
  /** The cause of an unexpected end. */
  failure?: Error & { type?: number; code?: number };
  /** The reason for a deliberate end. */
  reason?: string;
}): Promise<void> {
  const logIsComplete = output.end(failure);
  callbacks.onFinished();
  if (failure) {
    const { message, type: errorType = CONNECTION_LOST, code: errorCode } = failure;
    delegate.onError({ message, title: displayLabel, errorType, errorCode });
  } else {
    delegate.onDisconnect(reason);
  }
  await logIsComplete;
}
