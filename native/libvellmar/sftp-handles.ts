import type { SFTPWrapper } from "ssh2";
import { hasStatus } from "#shared/failure.ts";
import { FAILURE, sftpAnswer } from "./sftp-answer.ts";

type Request = (answer: (error: Error | undefined, handle: Buffer) => void) => void;
type Purpose = "listing" | "reading" | "writing";

interface Waiting {
  purpose: Purpose;
  take: (isKnown: boolean) => void;
}

const TRIES = 3;
const PATIENCE_MS = 10_000;

/**
 * The files and folders that are open on one channel. Some servers let only a few be open at once, and refuse any further
 * one without a reason. That one is then asked for again once others are closed, however long a slow line takes. The
 * server may have had fewer places for a moment only, so it is also asked again when nothing has been closed for a while.
 *
 * A file that is read can wait for a place on another host, so such files never take the last place. Else two hosts that
 * copy to each other could wait for ever.
 */
export class SftpHandles {
  #sftp: SFTPWrapper;
  /** Since the channel was opened. */
  #openedCount = 0;
  #closedCount = 0;
  /** Counts also those that the server has not answered yet. */
  #takenCount = 0;
  #readCount = 0;
  #read = new Set<Buffer>();
  #limit = Number.POSITIVE_INFINITY;
  #waiting: Waiting[] = [];
  #patience: NodeJS.Timeout | undefined;
  /** Keeps the last place from files that are read until the limit is known. */
  #reserve: Promise<Buffer | undefined> | undefined;

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp;
  }

  async open(purpose: Purpose, request: Request): Promise<Buffer> {
    if (purpose === "reading") this.#reserve ??= this.#openStart().catch(() => undefined);
    for (let triesLeft = TRIES; ; ) {
      const isKnown = await this.#takePlace(purpose);
      // What is open when the answer arrives says little: the server may have refused long before.
      const isAlone = this.#takenCount === 1;
      try {
        return await this.#ask(purpose, request);
      } catch (error) {
        if (!hasStatus(error, FAILURE) || isAlone) throw error;
        // Files that are read may be waiting for this one. Anything else will be closed, and leave a place.
        const isCounted = isKnown || this.#openedCount - this.#closedCount === this.#read.size;
        if (isCounted && --triesLeft === 0) throw error;
        await this.#findLimit();
      }
    }
  }

  /** Settles with the server's answer. What is opened next may rely on the place at once. */
  close(handle: Buffer): Promise<void> {
    const closed = sftpAnswer((answer) => this.#sftp.close(handle, answer as never));
    this.#closedCount++;
    this.#leavePlace(this.#read.delete(handle) ? "reading" : "writing");
    return closed;
  }

  #ask(purpose: Purpose, request: Request): Promise<Buffer> {
    return sftpAnswer<Buffer>((answer) =>
      request((error, handle) => {
        if (error) {
          this.#leavePlace(purpose);
        } else {
          this.#openedCount++;
          this.#limit = Math.max(this.#limit, this.#openedCount - this.#closedCount);
          if (purpose === "reading") this.#read.add(handle);
        }
        answer(error, handle);
      }),
    );
  }

  /** A server that has no place left refuses even the folder in which it has started. */
  #openStart(): Promise<Buffer> {
    this.#takenCount++;
    return this.#ask("listing", (answer) => this.#sftp.opendir(".", answer as never));
  }

  async #findLimit(): Promise<void> {
    const closedBefore = this.#closedCount;
    try {
      this.#closeQuietly(await this.#openStart());
    } catch (error) {
      if (!hasStatus(error, FAILURE)) return;
      this.#limit = Math.max(Math.min(this.#limit, this.#openedCount - closedBefore), 1);
      void this.#reserve?.then((handle) => handle && this.#closeQuietly(handle));
      this.#reserve = Promise.resolve(undefined);
    }
  }

  #closeQuietly(handle: Buffer): void {
    this.close(handle).catch(() => {});
  }

  /** Tells whether the server is known to have that place. */
  #takePlace(purpose: Purpose): Promise<boolean> {
    return new Promise((resolve) => {
      const take = (isKnown: boolean) => {
        this.#takenCount++;
        if (purpose === "reading") this.#readCount++;
        resolve(isKnown);
      };
      if (this.#hasPlace(purpose)) return take(true);
      this.#patience ??= this.#tryWhenNothingCloses();
      // A user who looks at a folder does not wait for all files of a copy.
      if (purpose === "listing") this.#waiting.unshift({ purpose, take });
      else this.#waiting.push({ purpose, take });
    });
  }

  #tryWhenNothingCloses(): NodeJS.Timeout {
    let closedBefore = this.#closedCount;
    const patience = setInterval(() => {
      const waiting = this.#waiting;
      if (this.#closedCount === closedBefore) {
        this.#waiting = [];
        for (const one of waiting) {
          if (this.#leavesLastPlace(one.purpose)) one.take(false);
          else this.#waiting.push(one);
        }
      }
      closedBefore = this.#closedCount;
      if (this.#waiting.length > 0) return;
      clearInterval(patience);
      this.#patience = undefined;
    }, PATIENCE_MS);
    return patience.unref();
  }

  #hasPlace(purpose: Purpose): boolean {
    return this.#takenCount < this.#limit && this.#leavesLastPlace(purpose);
  }

  #leavesLastPlace(purpose: Purpose): boolean {
    return purpose !== "reading" || this.#readCount < Math.max(this.#limit - 1, 1);
  }

  #leavePlace(purpose: Purpose): void {
    this.#takenCount--;
    if (purpose === "reading") this.#readCount--;
    const next = this.#waiting.findIndex(({ purpose }) => this.#hasPlace(purpose));
    if (next >= 0) this.#waiting.splice(next, 1)[0]!.take(true);
  }
}
