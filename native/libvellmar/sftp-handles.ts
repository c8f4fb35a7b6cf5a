import type { SFTPWrapper } from "ssh2";
import { hasStatus } from "#shared/failure.ts";
import { FAILURE, sftpAnswer } from "./sftp-answer.ts";

type Request = (answer: (error: Error | undefined, handle: Buffer) => void) => void;

const TRIES = 3;
/** Two copies can each wait for what the other one has open. */
const PATIENCE_MS = 10_000;

/**
 * The files and folders that are open on one channel. Some servers let only a few be open at once, and refuse any further
 * one without a reason. That one is then asked for again once others are closed.
 */
export class SftpHandles {
  #sftp: SFTPWrapper;
  #openCount = 0;
  /** Counts also those that the server has not answered yet. */
  #takenCount = 0;
  #limit = Number.POSITIVE_INFINITY;
  #waiting = new Set<() => void>();

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp;
  }

  async open(request: Request): Promise<Buffer> {
    for (let triesLeft = TRIES; ; triesLeft--) {
      await this.#takePlace();
      // What is open when the answer arrives says little: the server may have refused long before.
      const isAlone = this.#takenCount === 1;
      try {
        return await this.#ask(request);
      } catch (error) {
        if (triesLeft === 1 || !hasStatus(error, FAILURE) || isAlone) throw error;
        await this.#findLimit();
      }
    }
  }

  /** Settles with the server's answer. What is opened next may rely on the place at once. */
  close(handle: Buffer): Promise<void> {
    const closed = sftpAnswer((answer) => this.#sftp.close(handle, answer as never));
    this.#openCount--;
    this.#leavePlace();
    return closed;
  }

  #ask(request: Request): Promise<Buffer> {
    return sftpAnswer<Buffer>((answer) =>
      request((error, handle) => {
        if (error) this.#leavePlace();
        else this.#openCount++;
        answer(error, handle);
      }),
    );
  }

  /** A server that has no place left refuses even the folder in which it has started. */
  async #findLimit(): Promise<void> {
    const count = Math.max(this.#openCount, 1);
    this.#takenCount++;
    try {
      const handle = await this.#ask((answer) => this.#sftp.opendir(".", answer as never));
      this.close(handle).catch(() => {});
    } catch (error) {
      if (hasStatus(error, FAILURE)) this.#limit = Math.min(this.#limit, count);
    }
  }

  #takePlace(): Promise<void> {
    return new Promise((resolve) => {
      let timer: NodeJS.Timeout | undefined;
      const take = () => {
        clearTimeout(timer);
        this.#waiting.delete(take);
        this.#takenCount++;
        resolve();
      };
      if (this.#takenCount < this.#limit) return take();
      this.#waiting.add(take);
      timer = setTimeout(take, PATIENCE_MS);
    });
  }

  #leavePlace(): void {
    this.#takenCount--;
    const [next] = this.#waiting;
    if (next && this.#takenCount < this.#limit) next();
  }
}
