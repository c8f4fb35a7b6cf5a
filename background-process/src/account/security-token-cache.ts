export interface SecurityToken {
  token: string;
}

interface SecurityTokenSource {
  retrieveToken(password: string): Promise<SecurityToken>;
  /** The session that a token belongs to; empty or null before sign-in. */
  getSessionKey(): string | null;
  lifetimeMs?: number;
}

/** One minute less than the token's lifetime on the service. */
const DEFAULT_LIFETIME_MS = 9 * 60 * 1000;

/** Caches the last security token for a while, so that a series of changes asks for the password only once. */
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

  /** Returns null if the token has expired or belongs to another session. */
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
