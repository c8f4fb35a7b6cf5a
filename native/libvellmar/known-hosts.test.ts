import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { checkHostKey, type KnownHostLine, knownKeyTypes } from "./known-hosts.ts";
import { pack } from "./wire-format.ts";

const key = pack("ssh-ed25519", "the key of the server");
const otherKey = pack("ssh-ed25519", "another key");
const keyText = (bytes: Buffer) => `ssh-ed25519 ${bytes.toString("base64")}`;
const line = (hostnames: string, { marker = "", bytes = key } = {}): KnownHostLine => ({
  marker,
  hostnames,
  key: keyText(bytes),
});

test("reads known hosts as OpenSSH does", () => {
  const cases: [label: string, lines: KnownHostLine[], name: string, answer: string][] = [
    ["nothing is known", [], "host.example", "notfound"],
    ["another host", [line("other.example")], "host.example", "notfound"],
    ["the same key", [line("host.example")], "host.example", "match"],
    ["upper case", [line("Host.Example")], "HOST.example", "match"],
    ["another port", [line("host.example")], "[host.example]:2222", "notfound"],
    ["a list", [line("10.0.0.1,host.example")], "host.example", "match"],
    ["patterns", [line("10.0.?.*,h*st.*ple")], "host.example", "match"],
    ["a pattern that stops short", [line("host.exam?")], "host.example", "notfound"],
    ["a pattern taken back", [line("*.example,!host.example")], "host.example", "notfound"],
    ["another key", [line("host.example", { bytes: otherKey })], "host.example", "mismatch"],
    [
      "an older and a newer key",
      [line("host.example", { bytes: otherKey }), line("host.example")],
      "host.example",
      "match",
    ],
    ["a revoked key", [line("host.example"), line("*", { marker: "@revoked" })], "host.example", "failure"],
    [
      "another key was revoked",
      [line("*", { marker: "@revoked", bytes: otherKey })],
      "host.example",
      "notfound",
    ],
    ["an authority's key", [line("*", { marker: "@cert-authority" })], "host.example", "notfound"],
    ["stars without end", [line(`${"*a".repeat(5000)}b`)], "a".repeat(5000), "notfound"],
  ];
  for (const [label, lines, name, answer] of cases) {
    assert.equal(checkHostKey(lines, name, key), answer, label);
  }
});

test("finds names that ssh-keygen has hashed, and their key types", (t) => {
  const file = join(temporaryFolder(t), "known_hosts");
  writeFileSync(file, `[host.example]:2222 ${keyText(key)}\n`);
  execFileSync("ssh-keygen", ["-q", "-H", "-f", file], { stdio: "ignore" });
  const [hostnames, type, data] = readFileSync(file, "utf8").trim().split(" ");
  const lines = [{ marker: "", hostnames: hostnames!, key: `${type} ${data}` }];
  assert.match(hostnames!, /^\|1\|/);
  assert.equal(checkHostKey(lines, "[host.example]:2222", key), "match");
  assert.equal(checkHostKey(lines, "host.example", key), "notfound");
  assert.deepEqual(knownKeyTypes(lines, "[host.example]:2222"), ["ssh-ed25519"]);
});
