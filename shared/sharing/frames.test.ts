/*
 * Checks the path of a shared terminal's messages: encoding to base64 or compressed frames,
 * cutting long content, and the compression underneath, then invite links and their passwords. The
 * tests vary one sample message by spreading it. Compression results lie in buffers that the next
 * call overwrites, so they are copied with slice before further use.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseDeeplink, parseLiveTerminalLink } from "../links/deeplink.ts";
import { compress, decompress } from "./compression.ts";
import { cutContent, decodeFrame, encodeCompressed, encodeFrame, MAX_CONTENT_LENGTH } from "./frames.ts";
import { buildInviteLink, LIVE_TERMINAL_DEEPLINK, readInviteLink } from "./invite-link.ts";
import type { MultiplayerMessage } from "./messages.ts";
import { generatePassword, isSamePassword } from "./password.ts";

const id = crypto.randomUUID();
const timestamp = "2024-05-01T12:00:00.000Z";
const metadata = {
  timestamp,
  senderId: id,
  peerId: id,
  sessionId: id,
  messageId: id,
  version: "2.0.0",
} as const;
/**
 * The content mixes a two-byte character, a surrogate pair and a control character that JSON has
 * to escape.
 */
const output: MultiplayerMessage = { type: "terminal-output", content: "é😀\x1b[m", metadata };
const frameOf = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64");
const decode = (frame: unknown) => decodeFrame(frame, { takesCompressed: true });

test("a frame is base64 of JSON, and only a valid message comes out of one", () => {
  assert.equal(encodeFrame(output), frameOf(output));
  // An unknown field is left out of the result; it does not make the message invalid.
  assert.deepEqual(decode(frameOf({ ...output, extra: 1 })), output);
  const ping = { type: "ping", id, pingId: id, timestamp };
  assert.deepEqual(decode(frameOf(ping)), ping);

  const settings = { os: "linux", terminalSize: [80, 24] };
  assert.ok(decode(frameOf({ type: "host-settings", settings, metadata })));
  // All of these parse as JSON but are no valid message, such as a terminalSize with one number
  // instead of two.
  const invalid = [
    null,
    { ...output, type: "other" },
    { ...output, metadata: undefined },
    { ...output, metadata: { ...metadata, version: "1.0.0" } },
    { ...output, metadata: { ...metadata, senderId: "me" } },
    { ...output, metadata: { ...metadata, timestamp: "2024-05-01T12:00:00+02:00" } },
    { type: "terminal-input", content: { base64: "%" }, metadata },
    { type: "peer-connected", userId: "7", username: "", metadata },
    { type: "host-settings", settings: { ...settings, terminalSize: [80] }, metadata },
    { type: "host-settings", settings: { ...settings, colorScheme: "none" }, metadata },
  ];
  // The added frames fail earlier: "%" is not base64, "{" is incomplete JSON, and a single zero
  // byte holds no message.
  for (const frame of [...invalid.map(frameOf), "%", btoa("{"), new ArrayBuffer(1)]) {
    assert.equal(decode(frame), undefined);
  }
});

test("content is cut into frames that a data channel takes, and never inside a character", () => {
  // An escape character becomes six characters in JSON and so eight in base64, which makes the
  // first text grow the most. In the second, the leading "a" puts each pair at an odd index, so a
  // cut at an even index would split one.
  for (const text of ["\x1b".repeat(3 * MAX_CONTENT_LENGTH), `a${"😀".repeat(MAX_CONTENT_LENGTH)}`]) {
    const pieces = [...cutContent(text)];
    assert.equal(pieces.join(""), text);
    for (const content of pieces) {
      assert.ok(content.isWellFormed() && content.length <= MAX_CONTENT_LENGTH);
      assert.ok(encodeFrame({ ...output, content }).length <= 262_144);
    }
  }
});

test("a compressed frame is shorter and holds the same message, and a made-up one cannot fill the memory", () => {
  const long = { ...output, content: output.content.repeat(6000) };
  // The frame may be a view of a larger buffer. The copy has a buffer of its own with exactly the
  // frame's bytes, as a received one would.
  const received = (message: MultiplayerMessage) =>
    (encodeCompressed(message).frame as Uint8Array).slice().buffer;
  const frame = received(long);
  assert.ok(frame.byteLength < encodeFrame(long).length / 20);
  assert.deepEqual(decode(frame), long);
  assert.equal(decodeFrame(frame, { takesCompressed: false }), undefined);
  assert.equal(encodeCompressed(long).plainLength, encodeFrame(long).length);
  // A message this short comes back as the ordinary base64 frame.
  assert.equal(encodeCompressed(output).frame, encodeFrame(output));

  // A million equal characters shrink to about 4,000 bytes, since each further length byte stands
  // for 255 of them. The frame's own size therefore gives no warning, and the limit has to apply
  // while decompressing.
  const tooLong = { ...output, content: " ".repeat(1_000_000) };
  assert.equal(decode(received(tooLong)), undefined);
  assert.equal(decode(frame.slice(0, frame.byteLength >> 1)), undefined);
});

test("compression gives back any bytes, and refuses damaged ones", () => {
  // The fixed seed gives the same bytes in every run, so a failure can be repeated. The unsigned
  // shift keeps the seed from being negative, as the remainder serves as an index.
  let seed = 1;
  const random = (below: number) => {
    seed = Math.imul(seed, 48271) >>> 1;
    return seed % below;
  };
  for (let round = 0; round < 400; round++) {
    // From one repeated byte to noise, with lengths around the format's special cases.
    const variety = 1 + random(256);
    const bytes = Uint8Array.from({ length: round < 40 ? round : random(3000) }, () => random(variety));
    // Copies a stretch from near the start to the middle, so that even noise contains a long
    // repetition.
    if (bytes.length > 100) bytes.copyWithin(bytes.length >> 1, random(50));
    const compressed = compress(bytes).slice();
    assert.deepEqual(decompress(compressed, bytes.length), bytes);

    // The changed block may still decode, though to other bytes, so only the length and the kind
    // of error are checked. Even empty input compresses to one byte, so there is always one to
    // change.
    compressed[random(compressed.length)] = random(256);
    try {
      assert.ok(decompress(compressed, bytes.length).length <= bytes.length);
    } catch (error) {
      assert.ok(error instanceof RangeError);
    }
  }
});

test("a link keeps its title and password, on the service's page and as a deep link", async () => {
  const password = await generatePassword();
  assert.match(password, /^[0-9a-f]{64}$/);
  // Another password, an empty one, one digit too few and one too many: just the exact password
  // may pass.
  const others = [await generatePassword(), "", password.slice(0, -1), `${password}0`];
  assert.deepEqual(
    [password, ...others].filter((each) => isSamePassword(each, password)),
    [password],
  );

  // An empty title, and characters that have a meaning of their own in a URL.
  for (const terminalTitle of ["", "a b", "100% #1 & a+b=é"]) {
    const fields = { peerId: id, terminalTitle, connectionId: id, version: "2.0.0", password };
    const link = buildInviteLink("https://example.com", fields);
    assert.deepEqual(readInviteLink(link), fields);
    // The deep link reuses the hash of the page's link, so both readers have to find the same
    // fields in it.
    assert.deepEqual(
      parseLiveTerminalLink(parseDeeplink(LIVE_TERMINAL_DEEPLINK + new URL(link).hash).url),
      fields,
    );
  }
  assert.throws(() => readInviteLink("#peerId=1"));
});
