import { createHash } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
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

/** The library's answer for a device that holds the credential, but knows only U2F, which never signs untouched. */
const NEEDS_TOUCH = -8;

const TOUCH_WITHIN_MS = 30_000;
const TOUCH_POLL_MS = 100;

/** Signs with the security key that holds the credential, which may ask for a touch. */
export async function sign(info: SignInfo): Promise<{ data: Uint8Array }> {
  const paths = getDevicesInfo().map(({ path }) => path);
  const path = paths.length > 1 ? await findHolder(paths, info) : paths[0];
  if (path === undefined) throw new Error("Device not found");
  const { status, data, pinAttempts } = await assert(path, info, info.flags & TOUCH_REQUIRED ? YES : NO);
  if (status !== OK) throw fidoError(status, pinAttempts);
  return { data: data! };
}

/** Only the right device should blink, and get the PIN: for any other, it would count as a wrong try. */
async function findHolder(paths: string[], info: SignInfo): Promise<string | undefined> {
  for (const path of paths) {
    const { status } = await assert(path, { ...info, flags: 0, pin: "" }, NO);
    if (status === OK || status === NEEDS_TOUCH) return path;
  }
  // Many devices deny holding a credential behind a PIN until they get that PIN.
  return info.flags & PIN_REQUIRED ? chooseByTouch(paths) : undefined;
}

/** Lets the user touch one of the devices that have a PIN. If there is only one, no touch is needed. */
async function chooseByTouch(paths: string[]): Promise<string | undefined> {
  const library = libfido2();
  const devices = paths.map((path) => ({ path, device: library.devNew() }));
  const choices: typeof devices = [];
  try {
    for (const choice of devices) {
      const status = await promisify(library.devOpen.async)(choice.device, choice.path);
      if (status === OK && library.devHasPin(choice.device)) choices.push(choice);
    }
    if (choices.length < 2) return choices[0]?.path;
    for (const { device } of choices) await promisify(library.devGetTouchBegin.async)(device);
    const limit = AbortSignal.timeout(TOUCH_WITHIN_MS);
    while (!limit.aborted) {
      for (const { path, device } of choices) {
        const touched = [0];
        await promisify(library.devGetTouchStatus.async)(device, touched, TOUCH_POLL_MS);
        if (touched[0]) return path;
      }
      // A device that has been pulled out answers without waiting.
      await delay(TOUCH_POLL_MS);
    }
    throw new Error("Timeout is over");
  } finally {
    for (const { device } of choices) library.devCancel(device);
    for (const { device } of devices) {
      library.devClose(device);
      library.devFree([device]);
    }
  }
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
