/*
 * Checks the naming of key types, first from fixed type names and then from a real key made by
 * `ssh-keygen`, which must be installed.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { isSKKey, keyType, mapLibvellmarKeyTypeToUserFacingOne } from "./key-types.ts";
import { SshKey } from "./ssh-key.ts";

test("key types have readable names", (t) => {
  // For example, "sk-ed" is turned round to "ed-sk", expanded to "ED25519-sk" and then put in
  // capitals.
  const names = {
    "sk-ec": "ECDSA-SK",
    "sk-ed": "ED25519-SK",
    ec: "ECDSA",
    ed: "ED25519",
    "ml-dsa": "ML-DSA",
    rsa: "RSA",
  };
  for (const [type, name] of Object.entries(names))
    assert.equal(mapLibvellmarKeyTypeToUserFacingOne(type), name);
  // Null and "" never reach the key reader; "no key" does.
  for (const text of [null, "", "no key"])
    assert.deepEqual([keyType(text), isSKKey(text)], ["Type unknown", false]);

  const file = join(temporaryFolder(t), "key");
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "secret", "-f", file]);
  // No passphrase is given, so the type must be readable while the key is still encrypted.
  const key = new SshKey({ private_key: readFileSync(file, "utf8") });
  assert.deepEqual([key.type, key.keyVariant], ["Type ED25519", "key"]);
  const certified = key.clone({ certificates: [{ certificate: "text" }] });
  assert.deepEqual([certified.type, certified.keyVariant], ["Type ED25519 SSH Certificate", "certificate"]);
});
