import { useState } from "react";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { failureOf } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";

/** Sends a request for a form, and keeps whether it runs and why it has failed. `send` tells whether it worked. */
export function useRequest<Payload, Answer>(family: RequestFamily<Payload, Answer>) {
  const runner = useWorkflows();
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState("");
  return {
    isRunning,
    error,
    clearError: () => setError(""),
    async send(payload: Payload): Promise<boolean> {
      setError("");
      setRunning(true);
      const outcome = await attemptAsync(() => dispatchRequest(runner, family, payload));
      setRunning(false);
      if (!outcome.ok) setError(failureOf(outcome.error).message || "Something went wrong");
      return outcome.ok;
    },
  };
}
