import { createHash } from "node:crypto";
import { promisify } from "node:util";
import koffi from "koffi";
import { fidoError } from "./errors.ts";
import { libfido2 } from "./library.ts";
import { signatureData } from "./signature-data.ts";

export interface SignInfo {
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

const TOUCH_REQUIRED = 1;
const PIN_REQUIRED = 4;
const OK = 0;
const NO = 1;
const YES = 2;
const MAX_DEVICES = 64;

/** Signs with the security key that holds the credential, which may ask for a touch. */
export async function sign(info: SignInfo): Promise<{ data: Uint8Array }> {
  const paths = listDevicePaths();
  let status: number | undefined;
  for (const path of paths) {
    // With several devices, only the right one should blink; a single one can be asked directly.
    if (paths.length > 1 && !(await holdsCredential(path, info))) continue;
    const presence = info.flags & TOUCH_REQUIRED ? YES : NO;
    const outcome = await assert(path, info, presence);
    if (outcome.status === OK) return { data: outcome.data! };
    status = outcome.status;
  }
  throw status === undefined ? new Error("Device not found") : fidoError(status);
}

async function holdsCredential(path: string, info: SignInfo): Promise<boolean> {
  return (await assert(path, { ...info, flags: 0 }, NO)).status === OK;
}

function listDevicePaths(): string[] {
  const library = libfido2();
  const list = library.devInfoNew(MAX_DEVICES);
  try {
    const found = [0];
    const status = library.devInfoManifest(list, MAX_DEVICES, found);
    if (status !== OK) throw fidoError(status);
    return Array.from({ length: found[0]! }, (_, index) =>
      library.devInfoPath(library.devInfoPtr(list, index)),
    );
  } finally {
    library.devInfoFree([list], MAX_DEVICES);
  }
}

async function assert(
  path: string,
  { keyHandle, data, publicKey, application, flags, pin }: SignInfo,
  presence: number,
): Promise<{ status: number; data?: Uint8Array }> {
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
    if (status !== OK) return { status };
    const length = Number(library.assertSigLen(assertion, 0));
    const signature = koffi.decode(library.assertSigPtr(assertion, 0), "uint8_t", length) as number[];
    const result = {
      signature: Buffer.from(signature),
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
