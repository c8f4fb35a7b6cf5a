import { TOUCH_REQUIRED } from "#shared/fido/devices.ts";
import { getSecurityKeyApplication, getVisiblePublicKey, WireReader } from "./key-reader.ts";
import { openPrivateKey } from "./private-key.ts";

export interface DerivedPublicKey {
  /** Type and base64. */
  publicKey: string;
  /** The key is on a security key that signs without a touch, which a server has to be told. */
  signsWithoutTouch: boolean;
}

/** Turns a public key in SSH's wire format into its type and base64. */
export function publicKeyLine(publicKey: Uint8Array): string {
  const type = Buffer.from(new WireReader(publicKey).string()).toString();
  return `${type} ${Buffer.from(publicKey).toString("base64")}`;
}

/** The public key that really belongs to a private one. The passphrase is only used where it is needed. */
export async function derivePublicKey(
  privateKey: string,
  passphrase: string,
): Promise<DerivedPublicKey | undefined> {
  const visible = getVisiblePublicKey(privateKey);
  // A security key's flags are in the secret part.
  const mustOpen = !visible || getSecurityKeyApplication(privateKey) !== undefined;
  const opened = mustOpen ? await openPrivateKey(privateKey, passphrase).catch(() => undefined) : undefined;
  const publicKey = visible ?? opened?.publicKey;
  const flags = opened?.securityKey?.flags ?? TOUCH_REQUIRED;
  return publicKey && { publicKey: publicKeyLine(publicKey), signsWithoutTouch: !(flags & TOUCH_REQUIRED) };
}
