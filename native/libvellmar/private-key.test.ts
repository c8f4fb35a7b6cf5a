import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { generateKeyPairSync, verify } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { validatePrivateKeyFormat, WireReader } from "./key-reader.ts";
import { checkPrivateKeyEncryptedWithPassword, openPrivateKey } from "./private-key.ts";
import { pack } from "./wire-format.ts";

function makeKey(t: TestContext, ...options: string[]) {
  const file = join(temporaryFolder(t), "key");
  execFileSync("ssh-keygen", ["-q", "-f", file, ...options]);
  const [, publicKey] = readFileSync(`${file}.pub`, "utf8").split(" ");
  return { text: readFileSync(file, "utf8"), publicKey };
}

test("opens keys of every type, form and cipher, with the right passphrase only", async (t) => {
  const types = [["ed25519"], ["ecdsa", "-b", "256"], ["ecdsa", "-b", "521"], ["rsa", "-b", "2048"], ["dsa"]];
  const forms = ["RFC4716", "PEM", "PKCS8"];
  const ciphers = ["aes256-ctr", "aes128-cbc", "aes256-gcm@openssh.com", "chacha20-poly1305@openssh.com"];
  const cases = [
    // ssh-keygen writes Ed25519 keys only in its own format.
    ...types.flatMap((type) =>
      (type[0] === "ed25519" ? forms.slice(0, 1) : forms).map((form) => [...type, "-m", form]),
    ),
    ...[...ciphers, "3des-cbc"].map((cipher) => ["ed25519", "-Z", cipher]),
  ];
  for (const [type, ...options] of cases) {
    for (const passphrase of ["", "päss phrase"]) {
      const label = `${type} ${options.join(" ")} ${passphrase}`;
      const { text, publicKey } = makeKey(t, "-t", type!, ...options, "-a", "2", "-N", passphrase);
      const windowsText = ` ${text.replaceAll("\n", " \r\n")}`;
      const key = await openPrivateKey(windowsText, passphrase);
      assert.equal(key.publicKey.toString("base64"), publicKey, label);
      assert.ok(key.sign, label);
      // A field of one line makes blanks of the line breaks. Header lines do not survive that, and a form says so.
      for (const lineBreak of [" ", "\n\n"]) {
        const pasted = text.replaceAll("\n", lineBreak);
        const isWhole = lineBreak !== " " || !text.includes("DEK-Info:");
        assert.equal(validatePrivateKeyFormat(pasted), isWhole, label);
        if (isWhole)
          assert.deepEqual((await openPrivateKey(pasted, passphrase)).publicKey, key.publicKey, label);
      }
      if (passphrase === "") continue;
      assert.equal(await checkPrivateKeyEncryptedWithPassword(text, passphrase), true, label);
      assert.equal(await checkPrivateKeyEncryptedWithPassword(text, "wrong"), false, label);
      assert.equal(await checkPrivateKeyEncryptedWithPassword(text, ""), false, label);
    }
  }
});

test("opens an ML-DSA key, which no server here takes yet, and signs with it", async () => {
  const { privateKey, publicKey } = generateKeyPairSync("ml-dsa-65");
  const jwk = privateKey.export({ format: "jwk" }) as { pub: string; priv: string };
  const fields = [Buffer.from(jwk.pub, "base64url"), Buffer.from(jwk.priv, "base64url")] as const;
  const secret = Buffer.concat([pack(7, 7, "ssh-mldsa-65", ...fields, "a comment")]);
  const blob = pack("none", "none", "", 1, pack("ssh-mldsa-65", fields[0]), secret);
  const base64 = Buffer.concat([Buffer.from("openssh-key-v1\0"), blob]).toString("base64");
  const key = await openPrivateKey(
    `-----BEGIN OPENSSH PRIVATE KEY-----\n${base64}\n-----END OPENSSH PRIVATE KEY-----`,
  );
  const data = Buffer.from("data");
  const signature = new WireReader(key.sign!(data, key.type)).string();
  assert.ok(verify(null, data, publicKey, signature));
});

test("refuses a text that is not a key or is truncated", async (t) => {
  const { text } = makeKey(t, "-t", "ed25519", "-N", "");
  const body = text.split("\n").slice(1, -2);
  const half = [
    "-----BEGIN OPENSSH PRIVATE KEY-----",
    ...body.slice(0, 3),
    "-----END OPENSSH PRIVATE KEY-----",
  ];
  for (const broken of ["", "ssh-ed25519 AAAA", half.join("\n"), text.replace("OPENSSH", "RSA")]) {
    await assert.rejects(openPrivateKey(broken), Error, broken);
  }
});
