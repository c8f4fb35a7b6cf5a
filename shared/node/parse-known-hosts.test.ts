import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import { addressOfKnownHost } from "../records/known-host-names.ts";
import { parseKnownHostsFileData } from "./parse-known-hosts.ts";

const field = (text: string) => Buffer.concat([Buffer.of(0, 0, 0, text.length), Buffer.from(text)]);
const blobOf = (type: string, data: string) => Buffer.concat([field(type), field(data)]);
const keyOf = (type: string, data: string) => `${type} ${blobOf(type, data).toString("base64")}`;
const [first, second, rsa] = [
  keyOf("ssh-ed25519", "first"),
  keyOf("ssh-ed25519", "second"),
  keyOf("ssh-rsa", "rsa"),
];

test("a file gives one entry for each name and key type, and every marked line", () => {
  const cases: [lines: string[], entries: string[]][] = [
    [[`[a]:2222,b\t${first}  my key\r`], [`[a]:2222 ${first} my key`, `b ${first} my key`]],
    [
      [`a ${first}`, `A ${second}`, `a ${rsa}`],
      [`a ${first}`, `a ${rsa}`],
    ],
    [[`*.example,!db.example ${first}`], [`*.example,!db.example ${first}`]],
    [
      [`a ${first}`, `@revoked a ${first}`, `@revoked a ${second}`, `@revoked |1|x|y ${rsa}`],
      [`a ${first}`, `@revoked a ${first}`, `@revoked a ${second}`, `@revoked |1|x|y ${rsa}`],
    ],
    [[`|1|x|y ${first}`, `  # ${first}`, "", "a", "a ssh-rsa", `@unknown a ${first}`], []],
    [[`a ${first.slice(0, -6)}`, `a ${first.replace("ed25519", "rsa")}`, `a ${second}`], [`a ${second}`]],
  ];
  for (const [lines, expected] of cases) {
    const entries = parseKnownHostsFileData(lines.join("\n"));
    assert.deepEqual(
      entries.map(({ marker, host, publicKey }) => `${marker} ${host} ${publicKey}`.trim()),
      expected,
    );
  }
  const digest = createHash("md5").update(blobOf("ssh-rsa", "rsa")).digest("hex");
  assert.equal(parseKnownHostsFileData(`a ${rsa} comment`)[0]?.fingerprint, digest);
});

test("a name gives an address and a port, and a pattern gives none", () => {
  const cases = {
    "[10.1.2.3]:2200": "10.1.2.3 2200",
    "[::1]:2222": "::1 2222",
    "[::1]": "::1 22",
    "2001:470::1": "2001:470::1 22",
    "name:2222": "name 2222",
    "name:0": "name 22",
    "[name]:port": "name 22",
    "*.example": undefined,
    "a,!b": undefined,
    "|1|x|y": undefined,
  };
  for (const [hostnames, expected] of Object.entries(cases)) {
    const found = addressOfKnownHost({ hostnames, marker: "" });
    assert.equal(found && `${found.address} ${found.port}`, expected, hostnames);
  }
  assert.equal(addressOfKnownHost({ hostnames: "name", marker: "@revoked" }), undefined);
});
