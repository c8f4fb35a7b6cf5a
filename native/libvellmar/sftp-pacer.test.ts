import assert from "node:assert/strict";
import { test } from "node:test";
import { SftpPacer } from "./sftp-pacer.ts";

const BLOCK = 255 * 1024;

test("a fast line is kept full, also a distant one, and a slow one is not flooded", async (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const lines = [
    { roundTripMs: 20, bytesAMs: 100_000, blocksUnderWay: 32 },
    { roundTripMs: 600, bytesAMs: 100_000, blocksUnderWay: 32 },
    { roundTripMs: 20, bytesAMs: 4000, blocksUnderWay: 5 },
    { roundTripMs: 20, bytesAMs: 100, blocksUnderWay: 1 },
  ];
  for (const { roundTripMs, bytesAMs, blocksUnderWay } of lines) {
    const pacer = new SftpPacer();
    pacer.noteRoundTrip(roundTripMs);
    const underWay: { arrival: number; release: (wasAnswered: boolean) => void }[] = [];
    let lineFreeAt = now;
    for (let count = 0; count < 200; count++) {
      void pacer.admit(BLOCK).then((release) => {
        lineFreeAt = Math.max(lineFreeAt, now + roundTripMs) + BLOCK / bytesAMs;
        underWay.push({ arrival: lineFreeAt, release });
      });
    }
    for (let count = 0; count < 100; count++) {
      await new Promise(setImmediate);
      const { arrival, release } = underWay.shift()!;
      now = arrival;
      release(true);
    }
    await new Promise(setImmediate);
    assert.equal(underWay.length, blocksUnderWay, `${bytesAMs} bytes a millisecond`);
  }
});
