import assert from "node:assert/strict";
import { test } from "node:test";
import type { CrashReport } from "#shared/logger/crash-reporting.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import {
  CryptorVersion,
  detectCryptorVersion,
  isAlreadyEncrypted,
  isSodiumCiphertext,
} from "./cipher-text.ts";
import { AggregatedCryptoError, CryptoError } from "./crypto-error.ts";
import { DoubleEncryptionDetector } from "./double-encryption-detector.ts";
import { legacyPasswordCryptor } from "./legacy-cryptor.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { ReCryptSkipReporter } from "./re-crypt-skip-reporter.ts";

const salt = Buffer.alloc(8).toString("base64");
const sodiumText = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()).encrypt("") as string;
const olderText = legacyPasswordCryptor(salt, salt, "x").encrypt("") as string;

test("cipher texts are distinguished from plain texts", () => {
  const wrongKind = Buffer.from(sodiumText, "base64");
  wrongKind[1] = 0;
  assert.equal(sodiumText.length, 56, "the shortest there is");
  const cases: [text: string, version: number, isSodium: boolean, isEncrypted: boolean][] = [
    [sodiumText, CryptorVersion.sodium, true, true],
    [sodiumText.slice(0, 55), CryptorVersion.sodium, false, false],
    [wrongKind.toString("base64"), CryptorVersion.sodium, false, false],
    [olderText, CryptorVersion.rnCryptorCurrentVersion, false, true],
    ["Administrator", CryptorVersion.rnCryptorCurrentVersion, false, false],
    [`A${"password ".repeat(20)}`, CryptorVersion.rnCryptorCurrentVersion, false, false],
    [
      "Backup server in the basement, behind the second door on the left",
      CryptorVersion.sodium,
      false,
      false,
    ],
    ["", CryptorVersion.unknown, false, false],
    ["b".repeat(60), CryptorVersion.unknown, false, false],
  ];
  for (const [text, version, isSodium, isEncrypted] of cases) {
    assert.deepEqual(
      [detectCryptorVersion(text), isSodiumCiphertext(text), isAlreadyEncrypted(text)],
      [version, isSodium, isEncrypted],
      text,
    );
  }
});

test("an aggregated error names every record that failed", () => {
  const context = { kind: "Host", id: 1, local_id: 2, message: "damaged", operation: "decrypt" as const };
  const known = new CryptoError("first", CryptorVersion.sodium).withContext(context).withContext(context);
  const unknown = new CryptoError("second", CryptorVersion.rnCryptorCurrentVersion);
  const error = new AggregatedCryptoError([known, unknown]);
  assert.ok(CryptoError.is(error));
  assert.deepEqual(error.errorContext, [
    context,
    context,
    { message: "context not set. second", id: 0, local_id: 0, cryptorVersion: 3, operation: "encrypt" },
  ]);
});

test("a suspicious record is reported once per step, without its values", (t) => {
  const reports: CrashReport[] = [];
  t.after(crashReporting.start((report) => void reports.push(report)));
  const model = {
    entityName: "Host",
    attributes: { id: 7 },
    collection: { cryptorName: "LocalCryptoSystem" },
    cryptoFields: ["address"],
    sodiumCryptoFields: ["note"],
  };
  const detector = new DoubleEncryptionDetector();
  detector.detectRecord(model, { address: "example.org", note: sodiumText }, "encrypt/backend", "v5");
  detector.detectRecord(model, { address: olderText }, "encrypt/backend", "v5");
  detector.detectRecord(model, { address: "example.org", label: sodiumText }, "encrypt/db");
  detector.detectValue(model, sodiumText, "recrypt");
  const skips = new ReCryptSkipReporter();
  skips.report(model, "address", ["a"]);
  skips.report(model, "address", 5);
  skips.report(model, "note", new CryptoError("x", CryptorVersion.sodium));

  const kind = { kind: "Host", id: 7, local_id: null, cryptor: "LocalCryptoSystem" };
  assert.deepEqual(
    reports.map(({ contexts }) => contexts),
    [
      { doubleEncryption: { ...kind, operation: "encrypt/backend", schema: "v5" } },
      { doubleEncryption: { ...kind, operation: "recrypt", schema: undefined } },
      { reCryptSkip: { ...kind, field: "address", valueType: "array" } },
      { reCryptSkip: { ...kind, field: "note", valueType: "CryptoError" } },
    ],
  );
  assert.ok(!JSON.stringify(reports).includes(sodiumText));
});
