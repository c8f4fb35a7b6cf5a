/*
 * Holds at most one connection to the flag service and swaps it when the traffic key changes. A
 * lookup first selects the connection for its key, then waits until that is ready; if it never
 * gets ready, the rejection reaches the caller.
 */
import { CONTROL_TREATMENT } from "#shared/state/experiments.ts";
import type {
  ConnectFeatureFlagClient,
  FeatureFlagClient,
  TreatmentAttributes,
  Treatments,
} from "./feature-flag-client.ts";

/** Asks for treatments under one traffic key at a time. Without a service nobody takes part in anything. */
export class TreatmentsClient {
  readonly flags: readonly string[];
  readonly #connect: ConnectFeatureFlagClient | undefined;
  #trafficId: string | undefined;
  #client: FeatureFlagClient | undefined;

  constructor(flags: readonly string[], connect?: ConnectFeatureFlagClient) {
    this.flags = flags;
    this.#connect = connect;
  }

  setTrafficId(key: string): void {
    if (key === this.#trafficId) return;
    this.#trafficId = key;
    this.#client?.close();
    this.#client = this.#connect?.(key);
  }

  async getTreatments(
    trafficKey: string,
    attributes: TreatmentAttributes,
    flags: readonly string[] = this.flags,
  ): Promise<Treatments> {
    this.setTrafficId(trafficKey);
    // Kept in a local variable because another call may switch the key during the wait below, and
    // this one must still ask under its own.
    const client = this.#client;
    if (!client) return Object.fromEntries(flags.map((flag) => [flag, CONTROL_TREATMENT]));
    await client.ready;
    return flags.length === 0 ? {} : client.getTreatments(flags, attributes);
  }
}
