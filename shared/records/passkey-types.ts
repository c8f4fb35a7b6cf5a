export interface PasskeyTypeMeta {
  type: PasskeyTypeName;
  /** The servers that accept such a key. */
  opensshVersion: string;
  opensshReleaseDate: string | null;
}

export type PasskeyTypeName = "ECDSA-SK" | "ED25519" | "ECDSA" | "RSA";

/** The fields of a passkey from which its type is determined. */
export interface PasskeyRecord {
  /** As OpenSSH writes it: the name of the key type, a space, the key. */
  public_key: string;
  /** The identity service's id of the passkey. */
  remote_id?: number | string | null;
  label?: string | null;
  /** "security" when the passkey lives on a security key. */
  type?: string | null;
  /** Only of passkeys that the device guards with a fingerprint or a face. */
  biometric_type?: string | null;
  /** Only of passkeys on a security key. */
  metadata?: unknown;
}

/** In the order in which menus list them. */
const keyloomPasskeyTypes: Record<PasskeyTypeName, PasskeyTypeMeta> = {
  "ECDSA-SK": { type: "ECDSA-SK", opensshVersion: "OpenSSH 8.4+", opensshReleaseDate: "2020" },
  ED25519: { type: "ED25519", opensshVersion: "OpenSSH 6.5+", opensshReleaseDate: "2014" },
  ECDSA: { type: "ECDSA", opensshVersion: "OpenSSH 5.7+", opensshReleaseDate: "2011" },
  RSA: { type: "RSA", opensshVersion: "Legacy devices", opensshReleaseDate: null },
};

export const allPasskeyTypesWithMeta: readonly PasskeyTypeMeta[] = Object.values(keyloomPasskeyTypes);

export const fallbackDefaultKeyloomPasskeysType = "ED25519";

const passkeyTypes = new Map<string, PasskeyTypeName>([
  ["ssh-ed25519", "ED25519"],
  ["sk-ecdsa-sha2-nistp256@openssh.com", "ECDSA"],
  ["ecdsa-sha2-nistp256", "ECDSA"],
  ["ecdsa-sha2-nistp384", "ECDSA"],
  ["ecdsa-sha2-nistp521", "ECDSA"],
  ["ssh-rsa", "RSA"],
]);

/** The passkey type of a key type as OpenSSH names it. */
function passkeyTypeFromRawType(rawType: string): PasskeyTypeName | undefined {
  return passkeyTypes.get(rawType);
}

export function parsePasskeyToPasskeyMeta(passkey: PasskeyRecord): PasskeyTypeMeta | undefined {
  if (passkey.biometric_type || passkey.metadata) return keyloomPasskeyTypes["ECDSA-SK"];
  const type = passkeyTypeFromRawType(String(passkey.public_key).split(" ")[0] ?? "");
  return type && keyloomPasskeyTypes[type];
}

export const withPasskeyMeta = <Passkey extends PasskeyRecord>(passkey: Passkey) => ({
  passkey,
  meta: parsePasskeyToPasskeyMeta(passkey),
});
