import { Subject } from "#shared/event-stream.ts";
import type { HealthCheckMessage } from "#shared/sharing/messages.ts";
import { createHealthMessage } from "./health-check.ts";

const BYTES_BETWEEN_PINGS = 256 * 1024;

/**
 * How far the other end is behind. A data channel cannot be paused by its receiver, so its own count of unsent bytes
 * misses a guest that draws slowly. Pings between the frames measure that too: a guest answers one only when it has
 * drawn what came before it.
 */
export class Backlog {
  /** Every ping has been answered. */
  readonly onCaughtUp = new Subject<void>();
  /** The bytes that were sent before each unanswered ping, by its id. */
  readonly #pings = new Map<string, number>();
  #sent = 0;
  #asked = 0;
  #confirmed = 0;

  get bytes(): number {
    return this.#sent - this.#confirmed;
  }

  /** Counts a frame that was sent. Returns the ping to send after it, when one is due. */
  add(bytes: number): HealthCheckMessage | undefined {
    this.#sent += bytes;
    if (this.#sent - this.#asked < BYTES_BETWEEN_PINGS) return undefined;
    const ping = createHealthMessage();
    this.#asked = this.#sent;
    this.#pings.set(ping.id, this.#sent);
    return ping;
  }

  /** Returns false for a pong that answers none of the waiting pings. */
  takePong({ pingId }: HealthCheckMessage): boolean {
    const confirmed = this.#pings.get(pingId);
    if (confirmed === undefined) return false;
    this.#confirmed = confirmed;
    for (const [id, sent] of this.#pings) if (sent <= confirmed) this.#pings.delete(id);
    if (this.#pings.size === 0) this.onCaughtUp.emit();
    return true;
  }
}
