import type { SftpSession } from "../sessions/sftp-session.ts";

/** For every unfinished file of this process, the copy that began it last. */
const lastWriters = new Map<string, PartialFiles>();

/**
 * The files that one copy has begun and not finished, by their paths in its destination folder. A lost connection
 * leaves them standing, and the user may have copied them anew before they can be removed: those are left alone.
 */
export class PartialFiles {
  #destination: SftpSession;
  #fullSizes = new Map<string, number>();

  constructor(destination: SftpSession) {
    this.#destination = destination;
  }

  begin(path: string, fullSize: number): void {
    this.#fullSizes.set(path, fullSize);
    lastWriters.set(this.#keyOf(path), this);
  }

  forget(path: string): void {
    if (this.#isOwn(path)) lastWriters.delete(this.#keyOf(path));
    this.#fullSizes.delete(path);
  }

  /** A file that cannot be removed now is left to `removeLeftovers`. */
  async remove(path: string): Promise<void> {
    try {
      if (this.#isOwn(path)) await this.#destination.deleteFile(path);
      this.forget(path);
    } catch {}
  }

  /** Call this only while the copy writes no file. */
  async removeLeftovers(): Promise<void> {
    const { client } = this.#destination;
    const removals = [...this.#fullSizes].map(async ([path, fullSize]) => {
      const attrs = await client.getAttrs(this.#destination.fullPath(path));
      // Another program may have completed the file meanwhile.
      if (attrs && attrs.size < fullSize) await this.remove(path);
      else this.forget(path);
    });
    await Promise.allSettled(removals);
  }

  #isOwn(path: string): boolean {
    return lastWriters.get(this.#keyOf(path)) === this;
  }

  #keyOf(path: string): string {
    return `${this.#destination.sessionId}:${this.#destination.fullPath(path)}`;
  }
}
