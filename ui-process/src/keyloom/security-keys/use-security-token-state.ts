/*
 * Asks once a second for the status of the cached token and for the token itself, and hands the
 * last answer to the component. `refresh` sends the password, and its success raises
 * `refreshCount`, which restarts the effect so that the new token is fetched at once.
 */
import { useEffect, useState } from "react";
import {
  getSecurityTokenFromCache,
  refreshSecurityToken,
  securityTokenCacheStatus,
} from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useRequest } from "../parts/use-request.ts";

const POLLING_INTERVAL_MS = 1000;

/** Follows the token that the background keeps for a while after the user has typed their password. */
export function useSecurityTokenState() {
  const runner = useWorkflows();
  const request = useRequest(refreshSecurityToken);
  const [cached, setCached] = useState<{ shouldRefresh: boolean; value?: string }>({ shouldRefresh: false });
  const [refreshCount, setRefreshCount] = useState(0);

  useEffect(() => {
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const poll = async () => {
      const answers = await attemptAsync(() =>
        Promise.all([
          dispatchRequest(runner, securityTokenCacheStatus, undefined),
          dispatchRequest(runner, getSecurityTokenFromCache, undefined),
        ]),
      );
      // An answer can arrive after the clean-up. Without this check it would set a timer that
      // `clearTimeout` has already missed, and polling would never end.
      if (isOver) return;
      if (answers.ok) {
        const [status, entry] = answers.value;
        setCached({ shouldRefresh: status.shouldRetrieveToken, value: entry?.token });
      }
      // Set only after both requests have settled, so polls don't overlap. A failed poll keeps the
      // previous answer and tries again.
      timer = setTimeout(poll, POLLING_INTERVAL_MS);
    };
    void poll();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [runner, refreshCount]);

  return {
    ...cached,
    refreshing: request.isRunning,
    error: request.error,
    async refresh(password: string): Promise<void> {
      if (await request.send({ password })) setRefreshCount((count) => count + 1);
    },
  };
}
