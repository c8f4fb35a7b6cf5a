import type { SFTPWrapper } from "ssh2";
import { sftpAnswer } from "./sftp-answer.ts";

/** So many requests are on their way at once: a distant host answers each of them late, but all together. */
const MAX_REQUESTS = 8;
/** OpenSSH's own limit. */
const MAX_REQUEST_SIZE = 255 * 1024;

interface Block {
  offset: number;
  /** Fewer bytes than were asked for when the file ends, or the server gives no more at once. */
  data: Promise<Buffer>;
}

/**
 * A file that is read or written from its beginning to its end. Blocks of any size move at full speed: reading
 * asks ahead of the caller, and writing goes on behind it.
 */
export class SftpFile {
  #sftp: SFTPWrapper;
  #handle: Buffer;
  #requestSize: number;
  /** Where the next request begins. */
  #offset = 0;

  #size: Promise<number> | undefined;
  #ahead: Block[] = [];
  #maxAhead = 1;
  #current: Buffer = Buffer.alloc(0);
  #isAtEnd = false;

  /** Gathers small blocks, which the caller may use again at once. */
  #gathered: Buffer | undefined;
  #gatheredSize = 0;
  #behind = new Set<Promise<void>>();
  #writeError: Error | undefined;

  constructor(sftp: SFTPWrapper, handle: Buffer) {
    this.#sftp = sftp;
    this.#handle = handle;
    const { _maxReadLen, _maxWriteLen } = sftp as unknown as { _maxReadLen: number; _maxWriteLen: number };
    this.#requestSize = Math.min(_maxReadLen, _maxWriteLen, MAX_REQUEST_SIZE);
  }

  /** At most `size` bytes; none at the end of the file. */
  async read(size: number): Promise<Buffer> {
    while (this.#current.length === 0 && !this.#isAtEnd) await this.#readBlock();
    const data = this.#current.subarray(0, size);
    this.#current = this.#current.subarray(size);
    return data;
  }

  /** Settles as soon as the next block may come. A failure to write shows at a later block, or at the end. */
  async write(data: Uint8Array): Promise<void> {
    this.#failIfBroken();
    this.#gathered ??= Buffer.allocUnsafe(this.#requestSize);
    for (let at = 0; at < data.length; ) {
      const part = data.subarray(at, at + this.#requestSize - this.#gatheredSize);
      this.#gathered.set(part, this.#gatheredSize);
      this.#gatheredSize += part.length;
      at += part.length;
      if (this.#gatheredSize === this.#requestSize || this.#behind.size === 0) this.#sendGathered();
      while (this.#behind.size >= MAX_REQUESTS) await Promise.race(this.#behind);
      this.#failIfBroken();
    }
  }

  /** Rejects when anything of the file has not reached the server. */
  async close(): Promise<void> {
    this.#sendGathered();
    await Promise.all(this.#behind);
    await sftpAnswer((answer) => this.#sftp.close(this.#handle, answer as never));
    this.#failIfBroken();
  }

  async #readBlock(): Promise<void> {
    while (this.#ahead.length < this.#maxAhead) {
      this.#ahead.push(this.#request(this.#offset));
      this.#offset += this.#requestSize;
    }
    // Asked for together with the first block, the size saves a small file one more question.
    this.#size ??= sftpAnswer<{ size: number }>((answer) => this.#sftp.fstat(this.#handle, answer)).then(
      ({ size }) => size,
      () => 0,
    );
    // A small file costs one request, a large one soon has all of them on their way.
    this.#maxAhead = Math.min(this.#maxAhead * 2, MAX_REQUESTS);
    const { offset, data } = this.#ahead.shift()!;
    this.#current = await data;
    const end = offset + this.#current.length;
    if (this.#current.length === 0) {
      this.#isAtEnd = true;
    } else if (this.#current.length < this.#requestSize) {
      this.#isAtEnd = end === (await this.#size);
      // What the server kept back comes before all that was asked for after it.
      this.#ahead = [];
      this.#offset = end;
    }
  }

  #request(offset: number): Block {
    const buffer = Buffer.allocUnsafe(this.#requestSize);
    const data = sftpAnswer<number>((answer) =>
      this.#sftp.read(this.#handle, buffer, 0, buffer.length, offset, answer),
    ).then((length) => buffer.subarray(0, length));
    // Whoever reads hears of a failure when it is the block's turn.
    data.catch(() => {});
    return { offset, data };
  }

  #sendGathered(): void {
    if (!this.#gathered || this.#gatheredSize === 0) return;
    const [size, offset] = [this.#gatheredSize, this.#offset];
    const written = sftpAnswer((answer) =>
      this.#sftp.write(this.#handle, this.#gathered!, 0, size, offset, answer as never),
    )
      .catch((error) => {
        this.#writeError ??= error;
      })
      .finally(() => this.#behind.delete(written));
    this.#behind.add(written);
    this.#offset += size;
    this.#gatheredSize = 0;
  }

  #failIfBroken(): void {
    if (this.#writeError) throw this.#writeError;
  }
}
