/*
 * Drives a button's status from "default" through "loading" to an outcome, and back after a while.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { CanceledPromiseError, useCancelablePromise } from "./use-cancelable-promise.ts";

type HandledClickStatus = "default" | "loading" | "success" | "error";

const OUTCOME_SHOWN_MS = 5000;

/** Runs an asynchronous action on click and reports its status; the outcome is shown for a few seconds. */
export function useHandledClick({ onClick }: { onClick: () => Promise<unknown> }) {
  const [status, setStatus] = useState<HandledClickStatus>("default");
  const cancelable = useCancelablePromise();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const handleClick = useCallback(async () => {
    // A timer left from the previous run would otherwise turn the new "loading" back into
    // "default".
    clearTimeout(timer.current);
    setStatus("loading");
    try {
      await cancelable(onClick());
      setStatus("success");
    } catch (error) {
      // The component is gone and its cleanup has run, so a timer started now would not be
      // cleared.
      if (error instanceof CanceledPromiseError) return;
      setStatus("error");
    }
    timer.current = setTimeout(setStatus, OUTCOME_SHOWN_MS, "default");
  }, [onClick, cancelable]);

  return { handleClick, status };
}
