import { timingSafeEqual } from "node:crypto";
import { makeVerifier } from "#native/libvellmar/srp.ts";
import { CloudStatus } from "#shared/cloud/operations.ts";
import type { CloudDatabase } from "../database.ts";
import { drawToken, hashToken } from "../secrets.ts";
import { Refused } from "../server/refused.ts";
import type { Account } from "./accounts.ts";
import { isCodeRight } from "./totp.ts";

/** Does not tell whether there is such an account. */
export const WRONG_PASSWORD = "Wrong email or password.";

const WRONG_TRIES = 5;
const REMEMBERED_MS = 15 * 60 * 1000;
const SECURITY_TOKEN_MS = 10 * 60 * 1000;

/** Who may sign in, and who may change what needs the password anew. */
export class Passwords {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  /** To be asked right before a proof is looked at: several may be under way at once. */
  refuseAfterManyTries({ id }: Account): void {
    const { tries } = this.#database.get(
      "SELECT count(*) AS tries FROM wrong_passwords WHERE account_id = ? AND at > ?",
      id,
      Date.now() - REMEMBERED_MS,
    )!;
    if (tries >= WRONG_TRIES) throw new Refused(408, "Too many failed attempts. Please try again later.");
  }

  noteWrongTry({ id }: Account): void {
    this.#database.run("DELETE FROM wrong_passwords WHERE at <= ?", Date.now() - REMEMBERED_MS);
    this.#database.run("INSERT INTO wrong_passwords VALUES (?, ?)", id, Date.now());
  }

  forgetWrongTries({ id }: Account): void {
    this.#database.run("DELETE FROM wrong_passwords WHERE account_id = ?", id);
  }

  /** For requests that bring the password's hash. */
  async isHashRight(account: Account, passwordHash: string): Promise<boolean> {
    this.refuseAfterManyTries(account);
    const verifier = await makeVerifier(passwordHash, Buffer.from(account.srp_salt, "base64"));
    this.refuseAfterManyTries(account);
    const isRight = timingSafeEqual(verifier, Buffer.from(account.verifier, "base64"));
    if (!isRight) this.noteWrongTry(account);
    return isRight;
  }

  /** Only after the password was proven. A wrong code counts like a wrong password, or six digits could be tried out. */
  requireOneTimeCode(account: Account, code: string | undefined): void {
    if (account.totp_secret === null) return;
    const refuse = (text: string) => Refused.field("otp_token", text, CloudStatus.oneTimeCodeRequired);
    if (!code) throw refuse("Enter the code of your authenticator app.");
    this.refuseAfterManyTries(account);
    if (isCodeRight(account.totp_secret, code, Date.now())) return;
    this.noteWrongTry(account);
    throw refuse("The code is wrong.");
  }

  issueSecurityToken({ id }: Account): string {
    const token = drawToken();
    this.#database.run("DELETE FROM security_tokens WHERE expires_at < ?", Date.now());
    this.#database.run(
      "INSERT INTO security_tokens VALUES (?, ?, ?)",
      hashToken(token),
      id,
      Date.now() + SECURITY_TOKEN_MS,
    );
    return token;
  }

  requireSecurityToken({ id }: Account, token: string): void {
    const isKnown = this.#database.get(
      "SELECT 1 FROM security_tokens WHERE token_hash = ? AND account_id = ? AND expires_at >= ?",
      hashToken(token),
      id,
      Date.now(),
    );
    if (!isKnown) throw Refused.field("security_token", "Your token has expired.");
  }
}
