import { makeVerifier } from "#native/libvellmar/srp.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import type { Salts } from "#shared/cloud/records.ts";
import type { ServiceParts } from "../service-parts.ts";
import { Refused } from "../web/refused.ts";
import { type Account, drawSrpSpecs } from "./accounts.ts";
import type { Session } from "./sessions.ts";

type SealedPrivateKey = BodyOf<"changePassword">["personal_keyset"];

interface NewPassword {
  srp_salt: string;
  verifier: string;
  salts: Salts;
  personal_keyset: SealedPrivateKey;
  objects?: BodyOf<"changePassword">["objects"];
}

/**
 * Replaces everything that depends on the password in one step, signs out all other devices, and returns this
 * device's new token.
 */
export function setPassword(
  { database, accounts, sessions, passwords, records, rights, keylooms }: ServiceParts,
  { account, deviceId }: Session,
  { srp_salt, verifier, salts, personal_keyset, objects = [] }: NewPassword,
): string {
  return database.transaction(() => {
    passwords.requireUnchanged(account);
    const keyset = replacePrivateKey(accounts.get(account.id), personal_keyset);
    if (!keyset && rights.membership(account.id)) {
      throw Refused.field("error", "Without your key pair, none of your team's vaults would open again.");
    }
    accounts.change(account.id, { srp_salt, verifier, keyset, salt: salts.salt, hmac_salt: salts.hmac_salt });
    records.replace(account.id, objects);
    passwords.forgetAllWrongTries(account);
    sessions.endAll(account);
    const token = sessions.renew(deviceId);
    if (!keyset) keylooms.dropSealedKeys(account);
    return token;
  });
}

/** For clients that send the password's hash: the service computes the verifier. */
export async function specsOfHash(passwordHash: string): Promise<Pick<NewPassword, "srp_salt" | "verifier">> {
  const { salt } = drawSrpSpecs();
  const verifier = await makeVerifier(passwordHash, Buffer.from(salt, "base64"));
  return { srp_salt: salt, verifier: Buffer.from(verifier).toString("base64") };
}

function replacePrivateKey({ keyset }: Account, { public_key, encrypted_private_key }: SealedPrivateKey) {
  // A recovery without the key pair: data encrypted with it is lost, and the next sign-in creates a new pair.
  if (!encrypted_private_key) return null;
  const stored = keyset && JSON.parse(keyset);
  // The device has encrypted a different key pair than the account's, so the personal key could no longer be
  // decrypted.
  if (stored?.public_key !== public_key)
    throw Refused.field("error", "The keys of this device are out of date.");
  return JSON.stringify({ ...stored, encrypted_private_key });
}
