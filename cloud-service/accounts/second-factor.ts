import { CloudStatus } from "#shared/cloud/operations.ts";
import type { CloudDatabase } from "../database.ts";
import { hashToken } from "../secrets.ts";
import { Refused } from "../web/refused.ts";
import type { Account, Accounts } from "./accounts.ts";
import { CODE_LIFETIME_MS, drawSecret, isCodeRight, otpauthAddress, toDigits } from "./totp.ts";
import { WrongTries } from "./wrong-tries.ts";

const WRONG_CODE = "The code is wrong.";

const refusal = (text: string) => Refused.field("otp_token", text, CloudStatus.oneTimeCodeRequired);

/** The codes of an authenticator app, which an account can ask for besides its password. */
export class SecondFactor {
  readonly #database: CloudDatabase;
  readonly #accounts: Accounts;
  /** Apart from the wrong passwords: whoever knows the password could clear that count after every guess. */
  readonly #wrongTries: WrongTries;

  constructor(database: CloudDatabase, accounts: Accounts) {
    this.#database = database;
    this.#accounts = accounts;
    this.#wrongTries = new WrongTries(database, "code");
  }

  /** Draws the secret for a new app. It counts once `enable` has seen a code of it. */
  register(account: Account): { secret: string; otpauth_url: string } {
    refuseWhileOn(account);
    const secret = drawSecret();
    this.#accounts.change(account.id, { new_totp_secret: secret });
    return { secret, otpauth_url: otpauthAddress(account.email, secret) };
  }

  enable(account: Account, code: string): void {
    refuseWhileOn(account);
    const { new_totp_secret: secret } = account;
    if (!secret || !isCodeRight(secret, code, Date.now())) throw refusal(WRONG_CODE);
    this.#accounts.change(account.id, { totp_secret: secret, new_totp_secret: null });
  }

  disable({ id }: Account): void {
    this.#accounts.change(id, { totp_secret: null });
  }

  /** Call this only after the password was proven, or anybody could lock the account. */
  requireCode(account: Account, code: string | undefined): void {
    if (account.totp_secret === null) return;
    if (!code) throw refusal("Enter the code of your authenticator app.");
    this.#wrongTries.refuseAfterMany(account);
    if (!isCodeRight(account.totp_secret, code, Date.now())) {
      this.#wrongTries.note(account);
      throw refusal(WRONG_CODE);
    }
    this.#wrongTries.forget(account);
  }

  /** For a log-in: somebody who has watched the user type must not get in with the same code. */
  spendCode(account: Account, code: string | undefined): void {
    this.requireCode(account, code);
    if (account.totp_secret === null || !code) return;
    this.#database.run("DELETE FROM spent_codes WHERE at < ?", Date.now() - CODE_LIFETIME_MS);
    const isNew = this.#database.run(
      "INSERT OR IGNORE INTO spent_codes VALUES (?, ?, ?)",
      ...[account.id, hashToken(toDigits(code)), Date.now()],
    );
    if (!isNew) throw refusal("This code was used already. Wait for the next one.");
  }
}

/** Else a session and the password would be enough to put another app in its place. */
function refuseWhileOn({ totp_secret }: Account): void {
  if (totp_secret !== null) throw new Refused(400, "Two-factor authentication is on already.");
}
