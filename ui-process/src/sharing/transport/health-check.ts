import type { HealthCheckMessage } from "#shared/sharing/messages.ts";

const establishConnectionDelay = 1000;
const pingInterval = 10_000;
const pongTimeout = 5000;
const maxMissedPings = 3;
const pongGracePeriodMultiplier = 1.5;

/** A ping, or the pong that answers one. */
export function createHealthMessage(answered?: HealthCheckMessage): HealthCheckMessage {
  const id = crypto.randomUUID();
  return {
    type: answered ? "pong" : "ping",
    id,
    pingId: answered?.id ?? id,
    timestamp: new Date().toISOString(),
  };
}

interface HealthCallbacks {
  send(ping: HealthCheckMessage): void;
  onUnhealthy(): void;
}

/** The host's watch over one guest: a guest that was killed, or whose network is gone, closes nothing. */
export class HealthCheckService {
  readonly #callbacks: HealthCallbacks;
  #timer: ReturnType<typeof setTimeout>;
  #lastPingTime = 0;
  #isAnswered = true;
  #lastPongTime = Date.now();
  #missedPings = 0;

  constructor(callbacks: HealthCallbacks) {
    this.#callbacks = callbacks;
    this.#timer = setTimeout(() => this.#tick(), establishConnectionDelay + pingInterval);
  }

  takePong(): void {
    if (Date.now() - this.#lastPingTime >= pingInterval * pongGracePeriodMultiplier) return;
    this.#lastPongTime = Date.now();
    this.#isAnswered = true;
    this.#missedPings = 0;
  }

  /** The next tick counts a miss, unless the guest has answered of late. */
  triggerHealthCheck(): void {
    this.#lastPingTime = Date.now() - pingInterval - 1000;
    this.#isAnswered = this.#lastPongTime >= this.#lastPingTime;
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #tick(): void {
    const isMissed = !this.#isAnswered && Date.now() - this.#lastPingTime > pongTimeout;
    if (isMissed && ++this.#missedPings >= maxMissedPings) return void this.#callbacks.onUnhealthy();
    this.#timer = setTimeout(() => this.#tick(), pingInterval);
    this.#lastPingTime = Date.now();
    this.#isAnswered = false;
    this.#callbacks.send(createHealthMessage());
  }
}

/**
 * The guest's watch over its host, which sends a ping at least every ten seconds. A host that has given up a guest which
 * stood still can no longer tell it so. Time counts in steps: a window that goes on again must first hear what has come
 * meanwhile.
 */
export class SilenceWatch {
  readonly #timer: ReturnType<typeof setInterval>;
  #silentSteps = 0;

  constructor(onSilent: () => void) {
    this.#timer = setInterval(() => {
      if (++this.#silentSteps > maxMissedPings) onSilent();
    }, pingInterval);
  }

  /** A host that ends the connection now has most likely given its guest up, and still shares the terminal. */
  get isLong(): boolean {
    return this.#silentSteps >= maxMissedPings;
  }

  takeSignOfLife(): void {
    this.#silentSteps = 0;
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
