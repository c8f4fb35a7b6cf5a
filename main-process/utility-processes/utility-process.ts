import { type ChildProcess, fork } from "node:child_process";
import { setTimeout as delay } from "node:timers/promises";
import type { UtilityBootData } from "#shared/boot-data.ts";
import {
  BOOT_CHANNEL,
  HANDED_OUT_CHANNEL,
  IPC_ID_CHANNEL,
  LEAVE_CLIENTS_CHANNEL,
  UPLOADING_CHANNEL,
} from "#shared/channels.ts";
import { environmentArgument, getEnvironment } from "#shared/environment/environment.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";

/** How long a process may take to shut down before it is killed. */
const END_PATIENCE_MS = 3000;

/** An upload that has not moved on for this long is given up. */
const UPLOAD_PATIENCE_MS = 15_000;

/**
 * A utility process keeps little and passes much through. By default the runtime sizes its heap for the machine, and
 * thousands of short connections would leave 40 MB of it in use for garbage. Below a growth of 100 percent, a
 * file copy sets off one full collection after another. Its young objects are too few to be worth more threads.
 */
const HEAP_FLAGS = [
  "--expose-gc",
  "--max-semi-space-size=8",
  "--heap-growing-percent=100",
  "--no-parallel-scavenge",
];

/** The main process's handle on one utility process. */
export class UtilityProcess {
  readonly subprocess: ChildProcess;
  /** Resolves to the id for connecting to the process; rejects if it exits first. */
  readonly ipcId: Promise<string>;
  readonly exited: Promise<unknown>;
  readonly #link: Link;
  #isEnding = false;
  #lastUploadSign = Number.NEGATIVE_INFINITY;

  /** `connect` provides the modules that the process may call, and returns its boot data. */
  constructor(script: string, connect: (link: Link) => UtilityBootData) {
    // In its own process group the child misses a Ctrl+C in the terminal, so we can shut it down in order.
    this.subprocess = fork(script, [environmentArgument(getEnvironment())], {
      execArgv: [...process.execArgv, ...HEAP_FLAGS],
      serialization: "advanced",
      detached: true,
    });
    this.#link = new Link(processChannel(this.subprocess));
    this.#link.emit(BOOT_CHANNEL, connect(this.#link));
    this.#link.on(UPLOADING_CHANNEL, () => {
      this.#lastUploadSign = performance.now();
    });
    this.subprocess.on("exit", (code, signal) => {
      if (this.#isEnding || (!code && !signal)) return;
      const message = `A utility process has ended by itself: ${signal ?? code}`;
      logger.exception(message, new Error(message));
    });
    this.exited = new Promise((resolve) => {
      this.subprocess.on("exit", resolve);
      // A process that could not be spawned emits no "exit" event.
      this.subprocess.on("error", () => this.subprocess.pid ?? resolve(undefined));
    });
    this.ipcId = new Promise((resolve, reject) => {
      this.#link.on(IPC_ID_CHANNEL, resolve);
      void this.exited.then(() =>
        reject(new Error("The utility process has ended before it could be reached.")),
      );
    });
  }

  /** Gives the IPC id to a client that is about to connect. If none does, the process exits. */
  handOut(): Promise<string> {
    this.#link.emit(HANDED_OUT_CHANNEL);
    return this.ipcId;
  }

  /** Waits while files are on their way that must not be cut short. After the last one, a process without clients exits. */
  async untilUploadsEnd(): Promise<void> {
    const left = () => this.#lastUploadSign + UPLOAD_PATIENCE_MS - performance.now();
    let isRunning = true;
    const exited = this.exited.then(() => {
      isRunning = false;
    });
    while (isRunning && left() > 0) await Promise.race([exited, delay(left(), undefined, { ref: false })]);
  }

  /** Lets the process send what is on its way to hosts and shut down, then makes sure that it has exited. */
  async end(): Promise<void> {
    this.#isEnding = true;
    this.#link.emit(LEAVE_CLIENTS_CHANNEL);
    await this.untilUploadsEnd();
    this.#link.close();
    const patience = setTimeout(() => this.subprocess.kill("SIGKILL"), END_PATIENCE_MS);
    await this.exited;
    clearTimeout(patience);
  }
}
