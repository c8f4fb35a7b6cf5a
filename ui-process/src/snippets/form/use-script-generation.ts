/*
 * Turns a snippet's label into a script by way of a request, and tracks the progress and the
 * failure for the form that shows them. A run passes the sign-in gate first, then clears the old
 * failure, waits for the answer and writes it into the form.
 */
import { useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { generateScript } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { explainFailure } from "#shared/failure.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserUnauthorizedSelector, shouldShowShellAssistSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { EntityForm } from "../../forms/index.ts";
import { CanceledPromiseError, useCancelablePromise } from "../../kit/index.ts";
import { useFreeFeatureGate } from "../../sign-in/create-account/use-free-feature-gate.ts";

/** A description of this length says too little. */
const TOO_SHORT = 4;
/**
 * Milliseconds until a failure message disappears by itself.
 */
const FAILURE_SHOWN_MS = 5000;

/** Without an account the offer leads to the sign-in. */
const isOfferedSelector = (state: RootState) =>
  isUserUnauthorizedSelector(state) || shouldShowShellAssistSelector(state);

/** Has the cloud service write the script of a new snippet from its action description. */
export function useScriptGeneration(form: EntityForm<Snippet>) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const askToSignIn = useFreeFeatureGate("aiForSnippets");
  const untilUnmounted = useCancelablePromise();
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<{ message?: string }>();
  useEffect(() => {
    if (!failure) return;
    // The third argument is passed to setFailure, so the timer clears the message. A newer failure
    // is a new object, which cancels the old timer and gets its full time.
    const timer = setTimeout(setFailure, FAILURE_SHOWN_MS, undefined);
    return () => clearTimeout(timer);
  }, [failure]);
  // The label is measured untrimmed: "disk" with 4 characters cannot be generated from, "disks"
  // with 5 can.
  const { label, local_id } = form.editableEntity;

  async function generate(): Promise<void> {
    // The gate comes before the report and the busy state, so a user who declines to sign in
    // leaves no trace of a run.
    if (!(await askToSignIn({ from: "New Snippet Screen" }))) return;
    dispatch(analytics("magicButtonPressed", { origin: "Snippet" }));
    setFailure(undefined);
    setBusy(true);
    try {
      const { result } = await untilUnmounted(dispatchRequest(runner, generateScript, { prompt: label }));
      await form.updateForm({ script: result, aianalyticsID: crypto.randomUUID() });
    } catch (error) {
      // A cancelled wait means that the form has gone, so there is nobody to show a failure to.
      if (!(error instanceof CanceledPromiseError)) setFailure({ message: explainFailure(error) });
    }
    setBusy(false);
  }

  return {
    isOffered: useSelector(isOfferedSelector) && local_id === null,
    canGenerate: label.length > TOO_SHORT,
    isBusy,
    failure,
    generate,
  };
}
