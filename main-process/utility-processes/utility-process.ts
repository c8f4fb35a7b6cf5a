import { type ChildProcess, fork } from "node:child_process";
import type { UtilityBootData } from "#shared/boot-data.ts";
import { BOOT_CHANNEL, HANDED_OUT_CHANNEL, IPC_ID_CHANNEL } from "#shared/channels.ts";
import { environmentArgument, getEnvironment } from "#shared/environment/environment.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";

/** How long a process may take to end what it runs before it is killed. */
const END_PATIENCE_MS = 3000;

/** One started utility process, from main's side. */
export class UtilityProcess {
  readonly subprocess: ChildProcess;
  /** Settles with the name under which it can be connected to; fails when it ends before. */
  readonly ipcId: Promise<string>;
  readonly exited: Promise<unknown>;
  readonly #link: Link;
  #isEnding = false;

  /** `connect` provides what the process can ask of us, and gives what it is told first. */
  constructor(script: string, connect: (link: Link) => UtilityBootData) {
    // In a group of its own, an interrupt from the terminal reaches only us, and it ends in order.
    this.subprocess = fork(script, [environmentArgument(getEnvironment())], {
      serialization: "advanced",
      detached: true,
    });
    this.#link = new Link(processChannel(this.subprocess));
    this.#link.emit(BOOT_CHANNEL, connect(this.#link));
    this.subprocess.on("exit", (code, signal) => {
      if (this.#isEnding || (!code && !signal)) return;
      const message = `A utility process has ended by itself: ${signal ?? code}`;
      logger.exception(message, new Error(message));
    });
    this.exited = new Promise((resolve) => {
      this.subprocess.on("exit", resolve);
      // One that could not be started has no exit.
      this.subprocess.on("error", () => this.subprocess.pid ?? resolve(undefined));
    });
    this.ipcId = new Promise((resolve, reject) => {
      this.#link.on(IPC_ID_CHANNEL, resolve);
      void this.exited.then(() =>
        reject(new Error("The utility process has ended before it could be reached.")),
      );
    });
  }

  /** Gives the name to somebody who will connect; when nobody does, the process ends. */
  handOut(): Promise<string> {
    this.#link.emit(HANDED_OUT_CHANNEL);
    return this.ipcId;
  }

  /** Lets it end what it runs, then makes sure that it is gone. */
  async end(): Promise<void> {
    this.#isEnding = true;
    this.#link.close();
    const patience = setTimeout(() => this.subprocess.kill("SIGKILL"), END_PATIENCE_MS);
    await this.exited;
    clearTimeout(patience);
  }
}
