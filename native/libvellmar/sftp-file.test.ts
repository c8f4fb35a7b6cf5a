import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { test } from "node:test";
import type { SFTPWrapper } from "ssh2";
import { SftpFile } from "./sftp-file.ts";
import { SftpHandles } from "./sftp-handles.ts";
import { SftpPacer } from "./sftp-pacer.ts";

type Answer = (error: undefined, length: number) => void;

test("a server that gives less at once than it is asked for sends hardly anything twice", async () => {
  const content = randomBytes(5_000_000);
  let sentBytes = 0;
  const server = {
    _maxReadLen: 255 * 1024,
    _maxWriteLen: 255 * 1024,
    read(_file: Buffer, buffer: Buffer, at: number, size: number, offset: number, answer: Answer) {
      const length = content.copy(buffer, at, offset, offset + Math.min(size, 64 * 1024));
      sentBytes += length;
      setImmediate(() => answer(undefined, length));
    },
  };
  const sftp = server as unknown as SFTPWrapper;
  const channel = { sftp, handles: new SftpHandles(sftp), pacer: new SftpPacer() };
  const file = new SftpFile(channel, Buffer.from("handle"), "/file", content.length);
  const blocks: Buffer[] = [];
  for (let block = await file.read(); block.length > 0; block = await file.read())
    blocks.push(Buffer.from(block));
  assert.ok(Buffer.concat(blocks).equals(content));
  assert.ok(sentBytes < 1.1 * content.length, `${sentBytes} bytes were sent`);
});
