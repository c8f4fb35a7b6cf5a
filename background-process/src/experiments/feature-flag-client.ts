import type { Dispose } from "#shared/dispose.ts";

export type TreatmentAttributes = Record<string, string>;
export type Treatments = Record<string, string>;

/** One connection to a service that decides who takes part in which experiment, for one traffic key. */
export interface FeatureFlagClient {
  /** Resolves when treatments are available; rejects on a timeout. */
  readonly ready: Promise<void>;
  /** The listener is called when the client becomes ready and whenever a flag may have changed. */
  onUpdate(listener: () => void): Dispose;
  getTreatments(flags: readonly string[], attributes: TreatmentAttributes): Treatments;
  close(): void;
}

export type ConnectFeatureFlagClient = (trafficKey: string) => FeatureFlagClient;
