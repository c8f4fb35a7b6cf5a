import { getKeyTypeFromPrivateKey } from "#native/libvellmar/key-reader.ts";

/** The ciphers that can protect a new private key: each display name with the library's name. */
export const EncodingMapping = {
  "AES-256": "aes256",
  "AES-128": "aes128",
  "3DES": "des3",
  DES: "des",
} as const;

/** Whether a security key must be touched to sign with this key. */
export function isSKKey(privateKey: string | null | undefined): boolean {
  return !!privateKey && ["sk-ec", "sk-ed"].includes(getKeyTypeFromPrivateKey(privateKey));
}

export function keyType(privateKey: string | null | undefined): string {
  const type = privateKey ? getKeyTypeFromPrivateKey(privateKey) : "unknown";
  return `Type ${type === "unknown" ? type : mapLibvellmarKeyTypeToUserFacingOne(type)}`;
}

export function mapLibvellmarKeyTypeToUserFacingOne(type: string): string {
  if (type === "ml-dsa") return "ML-DSA";
  return type
    .replace(/sk-(ec|ed)/, "$1-sk")
    .replace("ec", "ECDSA")
    .replace("ed", "ED25519")
    .toUpperCase();
}
