import { INVALID_CAPTCHA, MISSING_FIELD } from "#shared/cloud/operations.ts";
import type { CloudDatabase } from "../database.ts";
import { hashToken } from "../secrets.ts";
import { Refused } from "../web/refused.ts";

const COUNTS_MS = 15 * 60 * 1000;
const PATIENCE_MS = 10_000;

/** Keeps robots from probing addresses and making accounts, where a captcha service is set up. */
export class Captchas {
  readonly #database: CloudDatabase;
  readonly #verifyUrl = process.env.VELLMAR_CAPTCHA_VERIFY_URL;
  readonly #secret = process.env.VELLMAR_CAPTCHA_SECRET;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  async require(email: string, token: string | undefined): Promise<void> {
    if (await this.isPassed(email, token)) return;
    throw Refused.field("recaptcha", token ? INVALID_CAPTCHA : MISSING_FIELD);
  }

  /** The verifier takes a token only once, but a sign-up has three requests: so it goes on counting for its address. */
  async isPassed(email: string, token: string | undefined): Promise<boolean> {
    if (!this.#verifyUrl || !this.#secret) return true;
    if (!token) return false;
    this.#database.run("DELETE FROM solved_captchas WHERE expires_at < ?", Date.now());
    const hash = hashToken(token);
    if (this.#database.get("SELECT 1 FROM solved_captchas WHERE token_hash = ? AND email = ?", hash, email))
      return true;

    const response = await fetch(this.#verifyUrl, {
      method: "POST",
      body: new URLSearchParams({ secret: this.#secret, response: token }),
      signal: AbortSignal.timeout(PATIENCE_MS),
    });
    if (Object(await response.json()).success !== true) return false;
    this.#database.run(
      "INSERT OR REPLACE INTO solved_captchas VALUES (?, ?, ?)",
      hash,
      email,
      Date.now() + COUNTS_MS,
    );
    return true;
  }
}
