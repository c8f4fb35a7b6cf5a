import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { SFTPWrapper } from "ssh2";
import { SftpFile } from "./sftp-file.ts";
import { SftpHandles } from "./sftp-handles.ts";
import { SftpPacer } from "./sftp-pacer.ts";

type SizeAnswer = (error: Error | undefined, attributes?: { size: number }) => void;

interface RemoteFile {
  listedSize: number;
  currentSize?: () => number;
  /** Whether the server tells the size of an open file. */
  knowsHandles?: boolean;
  pacer?: SftpPacer;
  /** Writes to the buffer as much as the server gives at once. */
  give(buffer: Buffer, offset: number): number;
}

async function readAll({
  listedSize,
  currentSize = () => listedSize,
  knowsHandles = true,
  pacer = new SftpPacer(),
  give,
}: RemoteFile): Promise<Buffer> {
  const server = {
    _maxReadLen: 255 * 1024,
    _maxWriteLen: 255 * 1024,
    read(
      _file: Buffer,
      buffer: Buffer,
      at: number,
      size: number,
      offset: number,
      answer: (error: undefined, length: number) => void,
    ) {
      const length = give(buffer.subarray(at, at + size), offset);
      setImmediate(() => answer(undefined, length));
    },
    fstat: (_file: Buffer, answer: SizeAnswer) =>
      knowsHandles ? answer(undefined, { size: currentSize() }) : answer(new Error("Unsupported")),
    stat: (_path: string, answer: SizeAnswer) => answer(undefined, { size: currentSize() }),
  };
  const sftp = server as unknown as SFTPWrapper;
  const channel = { sftp, handles: new SftpHandles(sftp), pacer };
  const file = new SftpFile(channel, Buffer.from("handle"), "/file", listedSize);
  const blocks: Buffer[] = [];
  for (let block = await file.read(); block.length > 0; block = await file.read())
    blocks.push(Buffer.from(block));
  return Buffer.concat(blocks);
}

test("a server that gives less at once than it is asked for sends hardly anything twice", async () => {
  const content = randomBytes(5_000_000);
  for (const size of [64_000, 30_000, 2_000]) {
    let sentBytes = 0;
    const give = (buffer: Buffer, offset: number) => {
      const length = content.copy(buffer, 0, offset, offset + Math.min(buffer.length, size));
      sentBytes += length;
      return length;
    };
    assert.ok((await readAll({ listedSize: content.length, give })).equals(content));
    assert.ok(sentBytes < 1.1 * content.length, `${sentBytes} bytes were sent, ${size} at once`);
  }
});

test("a single short answer does not make all further requests as short", async () => {
  const content = randomBytes(5_000_000);
  for (const short of [0, 2]) {
    const offsets: number[] = [];
    const give = (buffer: Buffer, offset: number) => {
      offsets.push(offset);
      return content.copy(buffer, 0, offset, offset + (offset === offsets[short] ? 17 : buffer.length));
    };
    assert.ok((await readAll({ listedSize: content.length, give })).equals(content));
    assert.ok(offsets.length < 100, `${offsets.length} requests were sent`);
  }
});

test("a log that grows at every request is read up to the size that it has had meanwhile", async () => {
  for (const knowsHandles of [true, false]) {
    let size = 10_000;
    const give = (buffer: Buffer, offset: number) => {
      size += 100;
      assert.ok(size < 100_000, "the log is followed for ever");
      return Math.min(buffer.length, size - offset);
    };
    const log = await readAll({ listedSize: size, currentSize: () => size, knowsHandles, give });
    assert.equal(log.length, 10_100);
  }
});

test("a file of the system is read whole from a server that gives no more of it than its first answer", async () => {
  const give = (buffer: Buffer, offset: number) => (offset === 0 ? buffer.write("processor: 0") : 0);
  assert.equal(`${await readAll({ listedSize: 0, give })}`, "processor: 0");
});

test("empty files are asked for together, which matters on a distant host", async () => {
  let asked = 0;
  const give = () => {
    asked++;
    return 0;
  };
  const pacer = new SftpPacer();
  const reads = Array.from({ length: 20 }, () => readAll({ listedSize: 0, pacer, give }));
  await nextTurn();
  assert.equal(asked, reads.length);
  await Promise.all(reads);
});
