/** The account's secrets, each stored encrypted under a setting of the same name. */
export const credentialNames = [
  "apiKey",
  "encryptionKey",
  "hmacKey",
  "encryptionSalt",
  "hmacSalt",
  "privateKey",
  "publicKey",
  "personalKey",
  "encryptedTeamKey",
  "ownerPublicKey",
  "centrifugeJWTToken",
  "centrifugeClientID",
] as const;

export type CredentialName = (typeof credentialNames)[number];

const secretKeys = new Set<string>(["localKey", "legacyLocalKey", "localhost", ...credentialNames]);

/** Whether a setting is hidden from pages, which can neither read nor change it. */
export function isSecretSetting(key: string): boolean {
  return secretKeys.has(key);
}
