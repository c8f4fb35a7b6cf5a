import { useState } from "react";
import { explainFailure, type Failure, failureOf } from "#shared/failure.ts";
import { useReport } from "../use-report.ts";

/** The progress and the failure of a screen without a machine. A failure is reported under `logInScreen`. */
export function useSubmission(logInScreen?: string) {
  const report = useReport();
  const [error, setError] = useState<Failure>();
  const [isSubmitting, setSubmitting] = useState(false);

  const submit = async (work: () => Promise<unknown>) => {
    setError(undefined);
    setSubmitting(true);
    try {
      await work();
    } catch (thrown) {
      setError(failureOf(thrown));
      if (logInScreen)
        report("userLoginFailed", { errorMessage: explainFailure(thrown), onScreen: logInScreen });
    } finally {
      setSubmitting(false);
    }
  };
  return { error, setError, isSubmitting, submit };
}
