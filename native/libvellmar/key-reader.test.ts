import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { generateKeyPairSync, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { openTestPage } from "#testing/browser-page.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import "./key-reader.page.ts";

type Answers = [
  type: string,
  isEncrypted: boolean,
  isPrivate: boolean,
  isPublic: boolean,
  isCertificate: boolean,
];

const privateKey = (type: string, isEncrypted = false): Answers => [type, isEncrypted, true, false, false];
const publicKey: Answers = ["unknown", false, false, true, false];
const certificate: Answers = ["unknown", false, false, true, true];
const nothing: Answers = ["unknown", false, false, false, false];

const kinds: [type: string, name: string, bits: string][] = [
  ["ed", "ed25519", "256"],
  ["ec", "ecdsa", "256"],
  ["ec", "ecdsa", "521"],
  ["rsa", "rsa", "2048"],
  ["dsa", "dsa", "1024"],
];

/** Keys of every type and format as the usual tools write them, with the expected results. */
function makeKeys(t: TestContext): [label: string, text: string, Answers][] {
  const folder = temporaryFolder(t);
  const keygen = (...args: string[]) => execFileSync("ssh-keygen", ["-q", ...args], { cwd: folder });
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  const keys: [string, string, Answers][] = [];

  for (const [type, name, bits] of kinds) {
    for (const passphrase of ["", "a long passphrase"]) {
      for (const form of ["RFC4716", "PEM", "PKCS8"]) {
        // ssh-keygen writes Ed25519 keys only in its own format.
        if (type === "ed" && form !== "RFC4716") continue;
        const file = `${name}-${bits}-${form}-${passphrase && "locked"}`;
        keygen("-t", name, "-b", bits, "-m", form, "-N", passphrase, "-f", file);
        const isTypeHidden = form === "PKCS8" && passphrase !== "";
        keys.push([file, read(file), privateKey(isTypeHidden ? "unknown" : type, passphrase !== "")]);
        keys.push([`${file}.pub`, read(`${file}.pub`), publicKey]);
      }
    }
  }
  keygen("-t", "ed25519", "-N", "", "-f", "ca");
  for (const [, name, bits] of kinds) {
    keygen("-s", "ca", "-I", "someone", "-n", "root", `${name}-${bits}-RFC4716-.pub`);
    keys.push([`${name} certificate`, read(`${name}-${bits}-RFC4716--cert.pub`), certificate]);
  }
  for (const cipher of ["chacha20-poly1305@openssh.com", "aes256-gcm@openssh.com"]) {
    keygen("-t", "ed25519", "-N", "secret", "-Z", cipher, "-f", cipher);
    keys.push([cipher, read(cipher), privateKey("ed", true)]);
  }
  const { privateKey: ed25519 } = generateKeyPairSync("ed25519");
  keys.push([
    "PKCS#8 Ed25519",
    ed25519.export({ type: "pkcs8", format: "pem" }).toString(),
    privateKey("ed"),
  ]);

  const withCurve = execFileSync("openssl", ["ecparam", "-name", "prime256v1", "-genkey"], {
    encoding: "utf8",
  });
  keys.push(["curve parameters before the key", withCurve, privateKey("ec")]);
  return keys;
}

const wire = (...values: (string | Buffer)[]) =>
  Buffer.concat(
    values.flatMap((value) => {
      const length = Buffer.alloc(4);
      length.writeUInt32BE(Buffer.byteLength(value));
      return [length, Buffer.from(value)];
    }),
  );
const pem = (label: string, bytes: Buffer) =>
  `-----BEGIN ${label}-----\n${bytes.toString("base64").replace(/.{70}/g, "$&\n")}\n-----END ${label}-----\n`;

/** An unencrypted private key file for algorithms that this machine's tools cannot make. */
function handMadeKey(name: string, fields: Buffer[], secretName = name): string {
  const secret = Buffer.concat([Buffer.from("same" + "same"), wire(secretName, ...fields, "comment")]);
  const head = Buffer.concat([Buffer.from("openssh-key-v1\0"), wire("none", "none", "")]);
  const count = Buffer.from([0, 0, 0, 1]);
  return pem("OPENSSH PRIVATE KEY", Buffer.concat([head, count, wire(wire(name, ...fields), secret)]));
}

test("detects the type and state of every kind of key, the same in Node and in a page", async (t) => {
  const keys = makeKeys(t);
  const [, ed25519] = keys[0]!;
  const [, rsaPem] = keys.find(([label]) => label === "rsa-2048-PEM-")!;
  const [, publicLine] = keys[1]!;
  const point = randomBytes(65);
  const application = Buffer.from("ssh:");
  const forged = Buffer.concat([
    Buffer.from("openssh-key-v1\0"),
    Buffer.from([0xff, 0xff, 0xff, 0xff]),
    point,
  ]);
  const deepJunk = Buffer.alloc(1_000_000, Buffer.from([0x30, 0x00]));
  const cases: [label: string, text: string, Answers][] = [
    ...keys,
    ["security key", handMadeKey("sk-ssh-ed25519@openssh.com", [point, application]), privateKey("sk-ed")],
    [
      "security key on a curve",
      handMadeKey("sk-ecdsa-sha2-nistp256@openssh.com", [Buffer.from("nistp256"), point, application]),
      privateKey("sk-ec"),
    ],
    ["ML-DSA", handMadeKey("ssh-mldsa-65", [randomBytes(1952)]), privateKey("ml-dsa")],
    ["line ends of Windows and blanks", `\n \t${ed25519.replaceAll("\n", " \r\n")}\n\n`, privateKey("ed")],
    ["PEM with blanks", `  ${rsaPem.replaceAll("\n", "\r\n  ")}`, privateKey("rsa")],
    ["public key without a comment", publicLine.split(" ").slice(0, 2).join(" "), publicKey],

    ["nothing", "", nothing],
    ["a blank", " ", nothing],
    ["half a file", ed25519.slice(0, ed25519.length / 2), nothing],
    ["a missing line", rsaPem.split("\n").toSpliced(5, 1).join("\n"), nothing],
    ["half a public key", publicLine.slice(0, 50), nothing],
    ["two public keys", `${publicLine}${publicLine}`, nothing],
    ["another name before the key", publicLine.replace("ssh-ed25519", "ssh-rsa"), nothing],
    ["a forged length", pem("OPENSSH PRIVATE KEY", forged), nothing],
    [
      "a forged length in a PEM file",
      pem("RSA PRIVATE KEY", Buffer.from([0x30, 0x84, 255, 255, 255, 255])),
      nothing,
    ],
    ["two names in one key", handMadeKey("ssh-ed25519", [point], "ssh-rsa"), nothing],
    ["the name of an object's own member", handMadeKey("constructor", [point]), nothing],
    ["a certificate request", pem("CERTIFICATE REQUEST", point), nothing],
    ["a megabyte of letters", "A".repeat(1_000_000), nothing],
    ["a megabyte of blanks", `ssh-rsa${" ".repeat(1_000_000)}\n!`, nothing],
    ["a megabyte of first lines", "-----BEGIN RSA PRIVATE KEY-----\n".repeat(30_000), nothing],
    ["a megabyte in a frame", pem("OPENSSH PRIVATE KEY", randomBytes(1_000_000)), nothing],
    ["a megabyte of empty values", pem("PRIVATE KEY", deepJunk), nothing],
  ];

  const page = await openTestPage(t, new URL("key-reader.page.ts", import.meta.url).pathname);
  for (const [label, text, expected] of cases) {
    const start = process.cpuUsage();
    assert.deepEqual(globalThis.describeKeyText(text), expected, label);
    // A text that caused catastrophic backtracking would take minutes. A pause of the machine doesn't count.
    assert.ok(process.cpuUsage(start).user < 10_000_000, `${label} took too long`);
    assert.deepEqual(
      await page.evaluate((key) => globalThis.describeKeyText(key), text),
      expected,
      `page: ${label}`,
    );
  }
});
