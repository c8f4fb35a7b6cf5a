/*
 * Checks `signatureData` against signatures that Node makes with a P-256 key: the converted fields
 * are read back, and Node must still verify them. The bytes behind the signature are compared too,
 * as is an Ed25519 signature, which has to pass unchanged.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync, sign, verify } from "node:crypto";
import { test } from "node:test";
import { signatureData } from "./signature-data.ts";

/** Reads a length-prefixed value. */
function take(bytes: Buffer): [Buffer, Buffer] {
  const end = 4 + bytes.readUInt32BE();
  return [bytes.subarray(4, end), bytes.subarray(end)];
}

test("a device's signature is converted to the format that SSH servers expect", () => {
  const message = Buffer.from("signed");
  const ecdsa = generateKeyPairSync("ec", { namedCurve: "P-256" });
  // Now and then one of the numbers is shorter, or needs a leading zero.
  for (let round = 0; round < 300; round++) {
    const signature = sign("sha256", message, ecdsa.privateKey);
    const data = signatureData("sk-ecdsa-sha2-nistp256@openssh.com AAAA", {
      signature,
      flags: 5,
      counter: 258,
    });
    const [blob, end] = take(data);
    const [r, rest] = take(blob);
    const [s] = take(rest);
    // Raw form needs exactly 32 bytes per number: 33 bytes give 66 digits, of which the last 64
    // stay, and 31 bytes give 62, which are padded.
    const raw = Buffer.concat(
      [r, s].map((number) => Buffer.from(number.toString("hex").slice(-64).padStart(64, "0"), "hex")),
    );
    assert.ok(verify("sha256", message, { key: ecdsa.publicKey, dsaEncoding: "ieee-p1363" }, raw));
    // One byte of flags, then the counter in four: 258 is 1 * 256 + 2.
    assert.deepEqual([...end], [5, 0, 0, 1, 2]);
  }
  const plain = { signature: Buffer.alloc(64, 1), flags: 1, counter: 1 };
  assert.deepEqual(take(signatureData("sk-ssh-ed25519@openssh.com AAAA", plain))[0], plain.signature);
});
