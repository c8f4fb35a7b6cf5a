import { useState } from "react";
import { type PlainApiError, toPlainApiError } from "../sign-in-errors.ts";
import { useReport } from "../use-report.ts";

/** The progress and the failure of a screen without a machine. A failure is reported under `logInScreen`. */
export function useSubmission(logInScreen?: string) {
  const report = useReport();
  const [error, setError] = useState<PlainApiError>();
  const [isSubmitting, setSubmitting] = useState(false);

  const submit = async (work: () => Promise<unknown>) => {
    setError(undefined);
    setSubmitting(true);
    try {
      await work();
    } catch (thrown) {
      const failure = toPlainApiError(thrown);
      setError(failure);
      if (logInScreen) report("userLoginFailed", { errorMessage: failure.message, onScreen: logInScreen });
    } finally {
      setSubmitting(false);
    }
  };
  return { error, setError, isSubmitting, submit };
}
