import { type FileHandle, mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";
import sodium, { type StateAddress } from "libsodium-wrappers";
import {
  FRAME_TEXT_BYTES,
  HEADER_BYTES,
  isFrameLength,
  LENGTH_BYTES,
  MAGIC,
  READ_BYTES,
  VERSION,
} from "./session-log-format.ts";
import { ALWAYS_WRITTEN_BYTES, hasRoomForLog } from "./session-log-room.ts";

/** Above this a fast session has to wait for the disk. */
const MAX_WAITING_BYTES = 4 * 1024 * 1024;

/** The active writers, by file. A new writer for the same file waits for the previous one. */
const openWriters = new Map<string, Promise<void>>();

/** Appends one recording to an encrypted log. What has been written can be read, even when the writer dies. */
export class SessionLogWriter {
  /** Resolves when the recording is on disk; rejects if it could not be written. */
  readonly finished: Promise<void>;
  #waiting: Uint8Array[] = [];
  #waitingBytes = 0;
  #hasEnded = false;
  #work = Promise.withResolvers<void>();
  #roomForMore: PromiseWithResolvers<void> | undefined;

  constructor({ path, key }: { path: string; key: Uint8Array }) {
    const previous = openWriters.get(path);
    this.finished = (async () => {
      await previous;
      await this.#write(path, key);
    })();
    const closed = this.finished
      .catch(() => {})
      .finally(() => {
        // Further output is discarded, so that the session does not wait for it.
        this.#hasEnded = true;
        this.#takeWaiting();
        if (openWriters.get(path) === closed) openWriters.delete(path);
      });
    openWriters.set(path, closed);
  }

  /** If this returns a promise, the caller should wait for it before appending more. */
  append(bytes: Uint8Array): void | Promise<void> {
    if (this.#hasEnded || bytes.length === 0) return;
    this.#waiting.push(bytes);
    this.#waitingBytes += bytes.length;
    this.#work.resolve();
    if (this.#waitingBytes <= MAX_WAITING_BYTES) return;
    this.#roomForMore ??= Promise.withResolvers();
    return this.#roomForMore.promise;
  }

  end(): Promise<void> {
    this.#hasEnded = true;
    this.#work.resolve();
    return this.finished;
  }

  async #write(path: string, key: Uint8Array): Promise<void> {
    await sodium.ready;
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    const file = await open(path, "a+", 0o600);
    try {
      await cutTornFrame(file);
      const { state, header } = sodium.crypto_secretstream_xchacha20poly1305_init_push(key);
      await file.appendFile(startOfRecording(header));
      let uncheckedBytes = 0;
      for (let isLast = false; !isLast; ) {
        await this.#work.promise;
        this.#work = Promise.withResolvers();
        isLast = this.#hasEnded;
        const frames = encryptFrames(state, this.#takeWaiting(), isLast);
        await file.appendFile(frames);
        uncheckedBytes += frames.length;
        if (isLast || uncheckedBytes < ALWAYS_WRITTEN_BYTES) continue;
        uncheckedBytes = 0;
        if (!(await hasRoomForLog(dirname(path))))
          throw Object.assign(new Error("The disk is almost full"), { code: "ENOSPC" });
      }
      await file.datasync();
    } finally {
      await file.close();
    }
  }

  #takeWaiting(): Buffer {
    const text = Buffer.concat(this.#waiting);
    this.#waiting = [];
    this.#waitingBytes = 0;
    this.#roomForMore?.resolve();
    this.#roomForMore = undefined;
    return text;
  }
}

function startOfRecording(header: Uint8Array): Buffer {
  const start = Buffer.alloc(HEADER_BYTES);
  start.writeUInt32BE(MAGIC);
  start.writeUInt8(VERSION, LENGTH_BYTES);
  start.set(header, LENGTH_BYTES + 1);
  return start;
}

function encryptFrames(state: StateAddress, text: Buffer, isLast: boolean): Buffer {
  const frames: Uint8Array[] = [];
  for (let start = 0; start < text.length || (isLast && start === 0); start += FRAME_TEXT_BYTES) {
    const end = start + FRAME_TEXT_BYTES;
    const tag =
      isLast && end >= text.length
        ? sodium.crypto_secretstream_xchacha20poly1305_TAG_FINAL
        : sodium.crypto_secretstream_xchacha20poly1305_TAG_MESSAGE;
    const cipherText = sodium.crypto_secretstream_xchacha20poly1305_push(
      state,
      text.subarray(start, end),
      null,
      tag,
    );
    const length = Buffer.alloc(LENGTH_BYTES);
    length.writeUInt32BE(cipherText.length);
    frames.push(length, cipherText);
  }
  return Buffer.concat(frames);
}

/** A writer that died may have left half a frame, which would make everything after it unreadable. */
async function cutTornFrame(file: FileHandle): Promise<void> {
  const { size } = await file.stat();
  // A long log has millions of frames, and the session waits until they have been passed.
  const buffer = Buffer.alloc(Math.min(size, READ_BYTES));
  let piece = buffer.subarray(0, 0);
  let pieceStart = 0;
  let end = 0;
  while (end < size) {
    if (end + LENGTH_BYTES > pieceStart + piece.length) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, end);
      if (bytesRead < LENGTH_BYTES) break;
      piece = buffer.subarray(0, bytesRead);
      pieceStart = end;
    }
    const number = piece.readUInt32BE(end - pieceStart);
    // Other damage is for the reader to report, so nothing after it is cut off.
    if (number !== MAGIC && !isFrameLength(number)) return;
    const length = number === MAGIC ? HEADER_BYTES : LENGTH_BYTES + number;
    if (end + length > size) break;
    end += length;
  }
  if (end < size) await file.truncate(end);
}
