import { timingSafeEqual } from "node:crypto";
import { makeVerifier } from "#native/libvellmar/srp.ts";
import type { CloudDatabase } from "../database.ts";
import type { ProgramRequests } from "../mail/program-requests.ts";
import { drawToken, hashToken } from "../secrets.ts";
import { networkOf } from "../web/client-network.ts";
import { Refused } from "../web/refused.ts";
import type { Account } from "./accounts.ts";
import type { Session } from "./sessions.ts";
import { WrongTries } from "./wrong-tries.ts";

/** Does not reveal whether the account exists. */
export const WRONG_PASSWORD = "Wrong email or password.";

const SECURITY_TOKEN_MS = 10 * 60 * 1000;

/** Who guesses at a password: see `guesserIn`, or the device of a session. */
export type Guesser = string;
export const guesserWith = ({ deviceId }: Pick<Session, "deviceId">): Guesser => `device ${deviceId}`;

/** Checks passwords, for signing in and for changes that ask for the password again. */
export class Passwords {
  readonly #database: CloudDatabase;
  readonly #programRequests: ProgramRequests;
  readonly #wrongTries: WrongTries;

  constructor(database: CloudDatabase, programRequests: ProgramRequests) {
    this.#database = database;
    this.#programRequests = programRequests;
    this.#wrongTries = new WrongTries(database, "password");
  }

  /**
   * Somebody in one network. On the computer of a program that runs the service for itself, its user is told from all
   * others, who could lock them out.
   */
  guesserIn(address: string | undefined): Guesser {
    return this.#programRequests.isBeingServed ? "program" : `network ${networkOf(address)}`;
  }

  /** Call this right before checking a proof, because several proofs may be in flight at once. */
  refuseAfterManyTries(account: Account, guesser: Guesser): void {
    this.#wrongTries.refuseAfterMany(account, guesser);
  }

  noteWrongTry(account: Account, guesser: Guesser): void {
    this.#wrongTries.note(account, guesser);
  }

  forgetWrongTries(account: Account, guesser: Guesser): void {
    this.#wrongTries.forget(account, guesser);
  }

  /** For a new password. */
  forgetAllWrongTries(account: Account): void {
    this.#wrongTries.forgetAll(account);
  }

  /** A proof takes time: one that began with a password that has been replaced since counts for nothing. */
  requireUnchanged({ id, verifier }: Account): void {
    const isSame = this.#database.get("SELECT 1 FROM accounts WHERE id = ? AND verifier = ?", id, verifier);
    if (!isSame) throw new Refused(401, WRONG_PASSWORD);
  }

  /** For requests that bring the password's hash. */
  async isHashRight(account: Account, passwordHash: string, guesser: Guesser): Promise<boolean> {
    this.refuseAfterManyTries(account, guesser);
    const verifier = await makeVerifier(passwordHash, Buffer.from(account.srp_salt, "base64"));
    this.requireUnchanged(account);
    this.refuseAfterManyTries(account, guesser);
    const isRight = timingSafeEqual(verifier, Buffer.from(account.verifier, "base64"));
    if (!isRight) this.noteWrongTry(account, guesser);
    return isRight;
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
