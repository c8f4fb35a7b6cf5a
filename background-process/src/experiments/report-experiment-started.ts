import { put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Workflow } from "#shared/actions/requests.ts";

const reportedVariants = new Map<string, string>();

/** Reports that a window shows an experiment, once for each variant in a run. */
export function* reportExperimentStarted(experiment: {
  experimentName: string;
  iOsExperimentVariant: string;
}): Workflow {
  const { experimentName, iOsExperimentVariant } = experiment;
  if (reportedVariants.get(experimentName) === iOsExperimentVariant) return;
  reportedVariants.set(experimentName, iOsExperimentVariant);
  yield* put(analytics("experimentStarted", { experimentName, iOsExperimentVariant }));
}
