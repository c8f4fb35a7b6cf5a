import { randomBytes } from "node:crypto";
import { promisify } from "node:util";
import {
  type CredentialOptions,
  PIN_REQUIRED,
  type SkKeyInfo,
  TOUCH_REQUIRED,
} from "#shared/fido/devices.ts";
import { pack } from "../libvellmar/wire-format.ts";
import { withDevice } from "./devices.ts";
import { fidoError } from "./errors.ts";
import { copyBytes, libfido2, OK } from "./library.ts";

const ES256 = -7;
/** The device then refuses to use the credential without its PIN, whatever the key file says. */
const PROTECTED_BY_PIN = 3;
const TOUCH_WITHIN_MS = 120_000;
const CANCEL_AGAIN_MS = 200;
const UNCOMPRESSED_POINT = Buffer.of(4);

/** Makes an ECDSA credential on a device, which asks for a touch. The signal ends that wait. */
export function generate(
  path: string,
  { application, user, isUserPresence, isPIN, pin }: Required<CredentialOptions>,
  signal: AbortSignal,
): Promise<SkKeyInfo> {
  const library = libfido2();
  return withDevice(path, async (device) => {
    signal.throwIfAborted();
    const credential = library.credNew();
    // A device ignores a cancellation that comes before the request, so it is sent until the request has ended.
    const cancelling = setInterval(() => signal.aborted && library.devCancel(device), CANCEL_AGAIN_MS);
    try {
      const [challenge, userId] = [randomBytes(32), randomBytes(32)];
      library.credSetType(credential, ES256);
      library.credSetClientDataHash(credential, challenge, challenge.length);
      library.credSetRp(credential, application, null);
      library.credSetUser(credential, userId, userId.length, user, user, null);
      if (isPIN && library.devSupportsCredProt(device)) library.credSetProt(credential, PROTECTED_BY_PIN);
      library.devSetTimeout(device, TOUCH_WITHIN_MS);
      const status = await promisify(library.devMakeCred.async)(device, credential, pin || null);
      if (status !== OK) throw fidoError(status);
      const coordinates = copyBytes(library.credPubkeyPtr(credential), library.credPubkeyLen(credential));
      const point = Buffer.concat([UNCOMPRESSED_POINT, coordinates]);
      return {
        publicKey: pack("sk-ecdsa-sha2-nistp256@openssh.com", "nistp256", point, application),
        keyHandle: copyBytes(library.credIdPtr(credential), library.credIdLen(credential)),
        flags: (isUserPresence ? TOUCH_REQUIRED : 0) | (isPIN ? PIN_REQUIRED : 0),
      };
    } finally {
      clearInterval(cancelling);
      library.credFree([credential]);
    }
  });
}
