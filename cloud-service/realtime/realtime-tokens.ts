import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import type { Session, Sessions } from "../accounts/sessions.ts";
import { Refused } from "../web/refused.ts";

const LIFETIME_MS = 60 * 60 * 1000;

/** Tokens for a connection or, with its name, for one channel. They end with their session, and with the service. */
export class RealtimeTokens {
  readonly #key = randomBytes(32);
  readonly #sessions: Sessions;

  constructor(sessions: Sessions) {
    this.#sessions = sessions;
  }

  issue({ deviceId }: Session, channel = "", lifetimeMs = LIFETIME_MS): string {
    return this.#sign(deviceId, Date.now() + lifetimeMs, channel);
  }

  check(token: string, channel = ""): { session: Session; expiresAt: number } {
    const [deviceId = 0, expiresAt = 0] = token.split(".", 2).map((part) => Number(part) || 0);
    const [given, expected] = [Buffer.from(token), Buffer.from(this.#sign(deviceId, expiresAt, channel))];
    const isRight = given.length === expected.length && timingSafeEqual(given, expected);
    const session = isRight && expiresAt > Date.now() && this.#sessions.ofDevice(deviceId);
    if (!session) throw new Refused(401, "The token has expired.");
    return { session, expiresAt };
  }

  #sign(deviceId: number, expiresAt: number, channel: string): string {
    const signed = JSON.stringify([deviceId, expiresAt, channel, this.#sessions.hashOf(deviceId)]);
    return `${deviceId}.${expiresAt}.${createHmac("sha256", this.#key).update(signed).digest("base64url")}`;
  }
}
