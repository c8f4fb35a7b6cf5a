export interface SecurityToken {
  token: string;
}

export interface SecurityTokenSource {
  retrieveToken(password: string): Promise<SecurityToken>;
  /** The session that a token belongs to; empty or none before a sign-in. */
  getSessionKey(): string | null;
  lifetimeMs?: number;
}

/** A minute less than the service lets them live. */
const DEFAULT_LIFETIME_MS = 9 * 60 * 1000;

/** Keeps the last proof of the password for a while, so that a series of changes asks for it once. */
export class SecurityTokenCache {
  readonly #source: SecurityTokenSource;
  #entry: { answer: SecurityToken; sessionKey: string; expiresAt: number } | undefined;

  constructor(source: SecurityTokenSource) {
    this.#source = source;
  }

  shouldRetrieveToken(): boolean {
    return this.getTokenFromCache() === null;
  }

  async refreshToken(password: string): Promise<SecurityToken> {
    const cached = this.getTokenFromCache();
    if (cached) return cached;
    const sessionKey = this.#source.getSessionKey();
    const answer = await this.#source.retrieveToken(password);
    if (sessionKey) {
      const { lifetimeMs = DEFAULT_LIFETIME_MS } = this.#source;
      this.#entry = { answer, sessionKey, expiresAt: Date.now() + lifetimeMs };
    }
    return answer;
  }

  /** A token of another session, or one that is too old, is gone. */
  getTokenFromCache(): SecurityToken | null {
    const { answer, sessionKey, expiresAt = 0 } = this.#entry ?? {};
    if (answer && sessionKey === this.#source.getSessionKey() && Date.now() < expiresAt) return answer;
    this.clearSessionState();
    return null;
  }

  clearSessionState(): void {
    this.#entry = undefined;
  }
}
