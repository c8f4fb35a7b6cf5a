export type TreatmentAttributes = Record<string, string>;
export type Treatments = Record<string, string>;

/** One connection to a service that decides who takes part in which experiment, for one traffic key. */
export interface FeatureFlagClient {
  /** Resolves when treatments are available; rejects on a timeout. */
  readonly ready: Promise<void>;
  getTreatments(flags: readonly string[], attributes: TreatmentAttributes): Treatments;
  close(): void;
}

export type ConnectFeatureFlagClient = (trafficKey: string) => FeatureFlagClient;
