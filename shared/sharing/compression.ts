// The LZ4 block format. It shortens terminal output less than deflating does, at a fraction of the work.

/** Shorter repetitions are not worth a reference. */
const MIN_MATCH = 4;
/** The format ends with at least this many plain bytes, */
const PLAIN_END = 5;
/** and no repetition begins closer to the end than this. */
const MATCH_MARGIN = 12;
const MAX_DISTANCE = 0xffff;
const HASH_BITS = 14;
/** A length from here on continues in the bytes that follow. */
const LONG = 15;

/** Where four bytes with a given hash were last seen, counted from 1. */
const lastSeen = new Int32Array(1 << HASH_BITS);
/** Both rooms are used again: allocating them for every piece of a flood would cost more than the work in them. */
let compressed = new Uint8Array();
let decompressed = new Uint8Array();

/** The result is valid until the next call. */
export function compress(source: Uint8Array): Uint8Array<ArrayBuffer> {
  const { length } = source;
  const longest = length + Math.ceil(length / 255) + 16;
  if (compressed.length < longest) compressed = new Uint8Array(longest);
  const target = compressed;
  let end = 0;

  function writeRest(rest: number): void {
    for (; rest >= 255; rest -= 255) target[end++] = 255;
    target[end++] = rest;
  }

  /** Plain bytes, and what a repetition's length adds to the shortest one. */
  function writeStart(from: number, to: number, matchLength: number): void {
    const plain = to - from;
    target[end++] = (Math.min(plain, LONG) << 4) | Math.min(matchLength, LONG);
    if (plain >= LONG) writeRest(plain - LONG);
    for (let at = from; at < to; at++) target[end++] = source[at]!;
  }

  lastSeen.fill(0);
  let plainStart = 0;
  for (let at = 0; at < length - MATCH_MARGIN; ) {
    const hash = Math.imul(readFour(source, at), 0x9e3779b1) >>> (32 - HASH_BITS);
    const match = lastSeen[hash]! - 1;
    lastSeen[hash] = at + 1;
    const isMatch =
      match >= 0 && at - match <= MAX_DISTANCE && readFour(source, match) === readFour(source, at);
    if (!isMatch) {
      // Ever longer steps, so that data without repetitions is soon passed.
      at += 1 + ((at - plainStart) >> 6);
      continue;
    }
    let matchEnd = at + MIN_MATCH;
    while (matchEnd < length - PLAIN_END && source[matchEnd] === source[matchEnd - at + match]) matchEnd++;
    const matchLength = matchEnd - at - MIN_MATCH;
    writeStart(plainStart, at, matchLength);
    target[end++] = (at - match) & 0xff;
    target[end++] = (at - match) >> 8;
    if (matchLength >= LONG) writeRest(matchLength - LONG);
    at = matchEnd;
    plainStart = at;
  }
  writeStart(plainStart, length, 0);
  return target.subarray(0, end);
}

/** The result is valid until the next call. Throws for what is no such block, or gives more than `maxLength` bytes. */
export function decompress(source: Uint8Array, maxLength: number): Uint8Array {
  if (decompressed.length < maxLength) decompressed = new Uint8Array(maxLength);
  const target = decompressed;
  let at = 0;
  let end = 0;

  function readLength(start: number): number {
    let length = start;
    if (start < LONG) return length;
    for (let more = 255; more === 255; length += more) {
      if (at >= source.length) throw new RangeError("The compressed data ends too early");
      more = source[at++]!;
    }
    return length;
  }

  function check(length: number, isValid: boolean): void {
    if (!isValid || end + length > maxLength) throw new RangeError("The compressed data is invalid");
  }

  while (at < source.length) {
    const start = source[at++]!;
    const plain = readLength(start >> 4);
    check(plain, at + plain <= source.length);
    for (const plainEnd = at + plain; at < plainEnd; ) target[end++] = source[at++]!;
    if (at === source.length) break;

    const distance = source[at]! | (source[at + 1]! << 8);
    at += 2;
    const length = readLength(start & LONG) + MIN_MATCH;
    check(length, distance > 0 && distance <= end);
    // Byte by byte, because a repetition may contain itself.
    for (const matchEnd = end + length; end < matchEnd; end++) target[end] = target[end - distance]!;
  }
  return target.subarray(0, end);
}

const readFour = (bytes: Uint8Array, at: number): number =>
  bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24);
