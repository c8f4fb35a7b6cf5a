/** The account's secrets, each sealed under a setting of its own name. */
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

const secretKeys = new Set<string>(["localKey", "legacyLocalKey", ...credentialNames]);

/** Whether a setting stays among the processes outside the browser: pages neither get nor change it. */
export function isSecretSetting(key: string): boolean {
  return secretKeys.has(key);
}
