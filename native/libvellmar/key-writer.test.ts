import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { createPublicKey, verify } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { KeygenOptions } from "#shared/records/key-types.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  checkPrivateKeyEncrypted,
  getKeyTypeFromPrivateKey,
  MAX_KDF_ROUNDS,
  WireReader,
} from "./key-reader.ts";
import { generateSshKey } from "./key-writer.ts";
import { openPrivateKey } from "./private-key.ts";
import { derivePublicKey, publicKeyLine } from "./public-key.ts";

const plain = { curve: "", password: "", comment: "made here" };
const locked = { ...plain, password: "pass phrase ü" };

test("ssh-keygen opens every generated key, and signs with it", async (t) => {
  const cases: KeygenOptions[] = [
    { ...plain, type: "ed", rounds: 100 },
    { ...locked, type: "ed", encoding: "aes256", rounds: 17 },
    { ...plain, type: "ec", curve: "P-256" },
    { ...locked, type: "ec", curve: "P-384", encoding: "aes128" },
    { ...locked, type: "ec", curve: "P-521", encoding: "des3" },
    { ...plain, type: "rsa", bits: 2048 },
    { ...locked, type: "rsa", bits: 3072, encoding: "aes256" },
  ];
  for (const options of cases) {
    const { private_key, public_key } = await generateSshKey(options);
    const file = join(temporaryFolder(t), "key");
    writeFileSync(file, private_key, { mode: 0o600 });
    const keygen = (...args: string[]) =>
      spawnSync("ssh-keygen", args, { encoding: "utf8", input: "signed text" });
    assert.equal(keygen("-y", "-P", options.password, "-f", file).stdout.trim(), public_key);
    assert.equal(checkPrivateKeyEncrypted(private_key), options.password !== "");
    assert.equal(
      publicKeyLine((await openPrivateKey(private_key, options.password)).publicKey),
      public_key.replace(" made here", ""),
    );
    // Only a signature shows that the secret numbers are right.
    keygen("-p", "-P", options.password, "-N", "", "-f", file);
    writeFileSync(`${file}.sig`, keygen("-Y", "sign", "-n", "test", "-f", file).stdout);
    assert.equal(keygen("-Y", "check-novalidate", "-n", "test", "-s", `${file}.sig`).status, 0);
  }
});

test("an ML-DSA key opens again, and its public key verifies its signature", async () => {
  for (const bits of [44, 65, 87]) {
    const pair = await generateSshKey({ ...(bits === 65 ? locked : plain), type: "ml-dsa", bits });
    assert.equal(getKeyTypeFromPrivateKey(pair.private_key), "ml-dsa");
    const { type, sign } = await openPrivateKey(pair.private_key, locked.password);
    const stored = new WireReader(Buffer.from(pair.public_key.split(" ")[1]!, "base64"));
    stored.string();
    const pub = Buffer.from(stored.string()).toString("base64url");
    const publicKey = createPublicKey({ format: "jwk", key: { kty: "AKP", alg: `ML-DSA-${bits}`, pub } });
    const data = Buffer.from("signed text");
    assert.ok(verify(null, data, publicKey, new WireReader(sign!(data, type)).string()));
  }
});

test("no key is written with more rounds than the program would open", async () => {
  await assert.rejects(generateSshKey({ ...locked, type: "ed", rounds: MAX_KDF_ROUNDS + 1 }));
});

test("the public key is derived without the passphrase only where the format shows it", async (t) => {
  const openSsh = makeSshKey(t, "ed25519", "-N", "secret", "-C", "");
  const pem = makeSshKey(t, "ecdsa", "-N", "secret", "-m", "PEM", "-C", "");
  const cases = [
    [openSsh.privateKey, "", openSsh.publicKey],
    [pem.privateKey, "secret", pem.publicKey],
    [pem.privateKey, "", undefined],
    [openSsh.publicKey, "", undefined],
  ] as const;
  for (const [text, passphrase, expected] of cases) {
    assert.equal((await derivePublicKey(text, passphrase))?.publicKey, expected);
  }
});
