import type { SFTPWrapper } from "ssh2";
import type { FileAttributes } from "#shared/files/file-entry.ts";
import { sftpAnswer } from "./sftp-answer.ts";
import type { SftpHandles } from "./sftp-handles.ts";
import type { SftpPacer } from "./sftp-pacer.ts";
import { largestSftpRequest } from "./ssh2-extension.ts";

/** OpenSSH's own limit for one request. */
const MAX_REQUEST_SIZE = 255 * 1024;
/** A server that gives less of a growing file at once has probably come to its end. */
const MIN_REQUEST_SIZE = 4 * 1024;
/** Asking ahead hides the delay of a distant host. */
const MAX_BYTES_AHEAD = 32 * MAX_REQUEST_SIZE;

const NOTHING = Buffer.alloc(0);

/** What the files of one connection share. */
interface Channel {
  sftp: SFTPWrapper;
  handles: SftpHandles;
  pacer: SftpPacer;
}

type AskAttributes = (answer: (error: Error | undefined, attrs: FileAttributes) => void) => void;

interface Block {
  offset: number;
  size: number;
  /** Shorter than `size` when the file ends, or the server gives no more at once. */
  data: Promise<Buffer>;
}

/**
 * A file that is read or written from its beginning to its end. Reading asks ahead of the caller, and writing
 * goes on behind it.
 */
export class SftpFile {
  #sftp: SFTPWrapper;
  #handles: SftpHandles;
  #handle: Buffer;
  #path: string;
  #pacer: SftpPacer;
  #requestSize: number;
  /** The longest block so far. */
  #mostAtOnce = 0;
  /** Where the next request begins. */
  #offset = 0;

  #expectedSize: number;
  #hasGrown = false;
  #ahead: Block[] = [];
  #maxAhead = 1;
  #isAtEnd = false;
  /** The blocks that the reader may still use, and the memory of older ones. */
  #lent: Buffer[] = [];
  #spare: Buffer[] = [];

  #writtenBytes = 0;
  /** The requests to write that the server has not confirmed. */
  #behind = new Set<Promise<void>>();
  #writeError: Error | undefined;

  /**
   * With `expectedSize`, a small file is read with a single request. One that turns out to be larger is read up to the size
   * that it has then: a log can grow at every request, and would never end.
   */
  constructor(
    { sftp, handles, pacer }: Channel,
    handle: Buffer,
    path: string,
    expectedSize = Number.POSITIVE_INFINITY,
  ) {
    this.#sftp = sftp;
    this.#handles = handles;
    this.#pacer = pacer;
    this.#handle = handle;
    this.#path = path;
    this.#expectedSize = expectedSize;
    this.#requestSize = Math.min(largestSftpRequest(sftp), MAX_REQUEST_SIZE);
  }

  /** The next block; an empty one at the end of the file. A block stays valid until the second read after it. */
  async read(): Promise<Buffer> {
    if (this.#isAtEnd) return NOTHING;
    // Blocks wait long enough to reach the old generation, where their garbage would pile up.
    const returned = this.#lent.length > 1 ? this.#lent.shift() : undefined;
    if (returned?.length === this.#requestSize) this.#spare.push(returned);
    while (this.#ahead.length < this.#maxAhead && this.#offset <= this.#expectedSize) this.#askAhead();
    this.#maxAhead = Math.min(this.#maxAhead * 2, MAX_BYTES_AHEAD / this.#requestSize);
    const { offset, size, data } = this.#ahead.shift()!;
    const block = await data;
    const end = offset + block.length;
    this.#mostAtOnce = Math.max(this.#mostAtOnce, block.length);
    if (end > this.#expectedSize) {
      if (this.#hasGrown) {
        this.#isAtEnd = true;
        return block.subarray(0, this.#expectedSize - offset);
      }
      this.#hasGrown = true;
      const currentSize =
        (await this.#askSize((answer) => this.#sftp.fstat(this.#handle, answer))) ||
        // Small servers know only the sizes of paths.
        (await this.#askSize((answer) => this.#sftp.stat(this.#path, answer)));
      // Files of /proc have no size.
      this.#expectedSize = currentSize < end ? Number.POSITIVE_INFINITY : currentSize;
    }
    if (block.length < size) {
      this.#isAtEnd ||= block.length === 0 || end === this.#expectedSize;
      // After a short read, discard the read-ahead and continue from the first missing byte.
      this.#ahead = [];
      this.#offset = end;
      // Many servers give only so much at once. Asked for more, they would send what lies ahead again and again. A single
      // shorter block tells nothing, nor does the first one: some end one wherever their own buffer does.
      const isKnown = offset > 0 && (!this.#hasGrown || this.#mostAtOnce >= MIN_REQUEST_SIZE);
      if (isKnown) this.#requestSize = this.#mostAtOnce;
    }
    this.#lent.push(block);
    return block;
  }

  /** Settles as soon as `data` may be reused. A failure to write shows at a later block, or at `close`. */
  async write(data: Buffer): Promise<void> {
    for (let at = 0; at < data.length; at += this.#requestSize) {
      const size = Math.min(data.length - at, this.#requestSize);
      const release = await this.#pacer.admit(size);
      const offset = this.#writtenBytes;
      if (this.#writeError) {
        release(false);
        throw this.#writeError;
      }
      const written = sftpAnswer((answer) =>
        this.#sftp.write(this.#handle, data, at, size, offset, answer as never),
      )
        .then(
          () => void this.#behind.delete(written),
          (error) => {
            this.#writeError ??= error;
          },
        )
        .finally(() => release(!this.#writeError));
      this.#behind.add(written);
      this.#writtenBytes += size;
    }
  }

  /** Rejects when anything of the file has not reached the server. */
  async close(): Promise<void> {
    this.#isAtEnd = true;
    // Sent right behind the last block, which saves round trips: a server keeps the order of a file's requests.
    const looked =
      this.#writtenBytes > 0 && this.#isCutShort((answer) => this.#sftp.fstat(this.#handle, answer));
    const closed = this.#handles.close(this.#handle);
    await Promise.allSettled([closed, ...this.#behind]);
    if (this.#writeError) throw this.#writeError;
    await closed;
    // A server that works on several requests at once, or writes later, knows the size only now.
    if ((await looked) && (await this.#isCutShort((answer) => this.#sftp.stat(this.#path, answer)))) {
      throw new Error("Only a part of the file has found room on the host");
    }
  }

  /**
   * On a full disk, the beginning of a block can still find room, and some servers then report the whole block as written.
   * A size of 0 tells nothing: files of /proc always have it.
   */
  async #isCutShort(ask: AskAttributes): Promise<boolean> {
    const size = await this.#askSize(ask);
    return size > 0 && size < this.#writtenBytes;
  }

  /** 0 if the server does not tell. */
  async #askSize(ask: AskAttributes): Promise<number> {
    const { size = 0 } = await sftpAnswer<Partial<FileAttributes>>(ask as never).catch(() => ({ size: 0 }));
    return size;
  }

  #askAhead(): void {
    const offset = this.#offset;
    // Asking for one byte more than expected shows, with the same answer, that the file ends there.
    const likelyBytes = Math.min(this.#requestSize, this.#expectedSize + 1 - offset);
    // With a size of 0, the file may be one of /proc, of which some servers give nothing after the first answer.
    const size = this.#expectedSize > 0 ? likelyBytes : this.#requestSize;
    const data = this.#readAt(offset, size, likelyBytes);
    // The reader hears of a failure when it is this block's turn.
    data.catch(() => {});
    this.#ahead.push({ offset, size, data });
    this.#offset += size;
  }

  /** Empty files would wait for one another if `size` counted for what is under way. */
  async #readAt(offset: number, size: number, likelyBytes: number): Promise<Buffer> {
    const release = await this.#pacer.admit(likelyBytes);
    let length = 0;
    try {
      if (this.#isAtEnd) return NOTHING;
      const buffer = this.#spare.pop() ?? Buffer.allocUnsafe(size);
      length = await sftpAnswer<number>((answer) =>
        this.#sftp.read(this.#handle, buffer, 0, size, offset, answer),
      );
      return buffer.subarray(0, length);
    } finally {
      release(length > 0);
    }
  }
}
