import type { UpdateClient, UpdateInfo } from "./update-client.ts";

/** Offers an update only to the percentage of each cohort that its release specifies. */
export class UpdateRolloutGate {
  readonly #getCohort: () => string;

  constructor(getCohort: () => string) {
    this.#getCohort = getCohort;
  }

  initialize(client: UpdateClient): void {
    const isStagingMatch = client.isStagingMatch.bind(client);
    client.isStagingMatch = async (info: UpdateInfo) => {
      const percentage = info.rollout?.[this.#getCohort()] ?? 0;
      if (percentage <= 0) return false;
      return percentage >= 100 || isStagingMatch({ ...info, stagingPercentage: percentage });
    };
  }
}
