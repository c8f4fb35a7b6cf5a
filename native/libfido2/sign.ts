import { createHash } from "node:crypto";
import { promisify } from "node:util";
import { PIN_REQUIRED, TOUCH_REQUIRED } from "#shared/fido/devices.ts";
import { getDevicesInfo } from "./devices.ts";
import { fidoError } from "./errors.ts";
import { copyBytes, libfido2, NO, OK, YES } from "./library.ts";
import { signatureData } from "./signature-data.ts";

interface SignInfo {
  /** The credential, as the private key holds it. */
  keyHandle: Uint8Array;
  data: Uint8Array;
  /** In OpenSSH's form. */
  publicKey: string;
  application: string;
  /** 1: a touch is required; 4: a PIN is required. */
  flags: number;
  pin: string;
}

interface Outcome {
  status: number;
  data?: Uint8Array;
  /** How often the PIN may still be wrong, after it was. */
  pinAttempts?: number;
}

/** The library's status codes for a PIN that is wrong, or was wrong too often. */
const pinFailures = [49, 50, 51, 52];

/** Signs with the security key that holds the credential, which may ask for a touch. */
export async function sign(info: SignInfo): Promise<{ data: Uint8Array }> {
  const paths = getDevicesInfo().map(({ path }) => path);
  let failure: Outcome | undefined;
  for (const path of paths) {
    // With several devices, only the right one should blink; a single one can be asked directly.
    if (paths.length > 1) {
      const probe = await assert(path, { ...info, flags: 0 }, NO);
      if (probe.pinAttempts !== undefined) failure ??= probe;
      if (probe.status !== OK) continue;
    }
    const presence = info.flags & TOUCH_REQUIRED ? YES : NO;
    const outcome = await assert(path, info, presence);
    if (outcome.status === OK) return { data: outcome.data! };
    failure = outcome;
  }
  throw failure ? fidoError(failure.status, failure.pinAttempts) : new Error("Device not found");
}

async function assert(
  path: string,
  { keyHandle, data, publicKey, application, flags, pin }: SignInfo,
  presence: number,
): Promise<Outcome> {
  const library = libfido2();
  const hash = createHash("sha256").update(data).digest();
  const assertion = library.assertNew();
  const device = library.devNew();
  try {
    library.assertSetClientDataHash(assertion, hash, hash.length);
    library.assertSetRp(assertion, application);
    library.assertAllowCred(assertion, keyHandle, keyHandle.length);
    library.assertSetUp(assertion, presence);
    if (flags & PIN_REQUIRED && !pin) library.assertSetUv(assertion, YES);
    // Asynchronous, so that waiting for a device or a touch does not block presence updates to other clients.
    const opened = await promisify(library.devOpen.async)(device, path);
    if (opened !== OK) return { status: opened };
    const status = await promisify(library.devGetAssert.async)(device, assertion, pin || null);
    if (pinFailures.includes(status)) {
      const pinAttempts = [0];
      await promisify(library.devGetRetryCount.async)(device, pinAttempts);
      return { status, pinAttempts: pinAttempts[0] };
    }
    if (status !== OK) return { status };
    const result = {
      signature: copyBytes(library.assertSigPtr(assertion, 0), library.assertSigLen(assertion, 0)),
      flags: library.assertFlags(assertion, 0),
      counter: library.assertSigCount(assertion, 0),
    };
    return { status, data: signatureData(publicKey, result) };
  } finally {
    library.devClose(device);
    library.devFree([device]);
    library.assertFree([assertion]);
  }
}
