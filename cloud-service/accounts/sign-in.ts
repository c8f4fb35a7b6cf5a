import { CloudStatus } from "#shared/cloud/operations.ts";
import type { DeviceRecord, SignInAnswer } from "#shared/cloud/records.ts";
import { Refused } from "../server/refused.ts";
import type { ServiceParts } from "../service-parts.ts";
import { type Account, timeText } from "./accounts.ts";

/** Opens a session for whoever has proven the password. */
export function signIn(
  { accounts, passwords, secondFactor, sessions }: ServiceParts,
  account: Account,
  device: DeviceRecord,
  oneTimeCode: string | undefined,
): SignInAnswer {
  secondFactor.spendCode(account, oneTimeCode);
  if (account.deleted_at !== null) {
    const text = `The account was deleted on ${timeText(account.deleted_at).slice(0, 10)}. Its data will be removed.`;
    throw new Refused(CloudStatus.deletionScheduled, text);
  }
  passwords.forgetWrongTries(account);
  const token = sessions.start(account, device);
  return { credentials: { token, ...describeKeys(account) }, bulk_account: accounts.describe(account) };
}

/** What a device needs, besides the password, to open the account's keys. */
export function describeKeys({ salt, hmac_salt, keyset }: Account) {
  const none = { public_key: "", encrypted_private_key: "", encrypted_personal_key: "" };
  return { salt, hmac_salt, personal_keyset: keyset ? JSON.parse(keyset) : none };
}
