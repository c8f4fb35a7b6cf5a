import { CloudStatus } from "#shared/cloud/operations.ts";
import type { DeviceRecord, SignInAnswer } from "#shared/cloud/records.ts";
import type { ServiceParts } from "../service-parts.ts";
import { SIGN_ON_EXPIRED, type Ticket } from "../sign-on/tickets.ts";
import { Refused } from "../web/refused.ts";
import { describeAccount } from "./account-record.ts";
import type { Account } from "./accounts.ts";
import { lastDayOf } from "./deletions.ts";
import { type Guesser, WRONG_PASSWORD } from "./passwords.ts";

interface Names {
  email: string;
  firebase_token?: string;
  domain_sso_token?: string;
}

/** Finds the account whose password has to be proven. A sign-on ticket replaces the address, and nothing more. */
export function identify(
  { accounts, tickets }: ServiceParts,
  { email, firebase_token, domain_sso_token }: Names,
): { account: Account; ticket?: Ticket } {
  const token = domain_sso_token || firebase_token;
  const ticket = token ? tickets.find(token, Boolean(domain_sso_token)) : undefined;
  if (token && !ticket) throw new Refused(401, SIGN_ON_EXPIRED);
  const account = ticket ? tickets.findAccount(ticket) : accounts.findForLogIn(email);
  if (!account) throw new Refused(401, WRONG_PASSWORD);
  return { account, ticket };
}

/** Opens a session for a client that has proven the password. */
export function signIn(
  parts: ServiceParts,
  account: Account,
  { device, guesser }: { device: DeviceRecord; guesser: Guesser },
  oneTimeCode: string | undefined,
  ticket?: Ticket,
): SignInAnswer {
  const { passwords, secondFactor, sessions, tickets } = parts;
  secondFactor.spendCode(account, oneTimeCode);
  if (account.deleted_at !== null) {
    const text = `The account was deleted. Its data will be removed on ${lastDayOf(account.deleted_at)}.`;
    throw new Refused(CloudStatus.deletionScheduled, text);
  }
  passwords.forgetWrongTries(account, guesser);
  if (ticket) tickets.redeem(ticket, account);
  const token = sessions.start(account, device);
  parts.keylooms.noteSignIn(account);
  return { credentials: { token, ...describeKeys(account) }, bulk_account: describeAccount(parts, account) };
}

/** What a device needs, besides the password, to decrypt the account's keys. */
export function describeKeys({ salt, hmac_salt, keyset }: Account) {
  const none = { public_key: "", encrypted_private_key: "", encrypted_personal_key: "" };
  return { salt, hmac_salt, personal_keyset: keyset ? JSON.parse(keyset) : none };
}
