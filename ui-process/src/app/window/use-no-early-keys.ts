import { useEffect } from "react";
import { useStore } from "react-redux";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

/**
 * Drops keys while nobody knows yet who is using the program: a log-in or the welcome flow may be about to cover the
 * screen that they would reach.
 */
export function useNoEarlyKeys(): void {
  const { getState } = useStore<RootState>();
  useEffect(() => {
    const listening = new AbortController();
    const drop = (event: Event) => {
      // When the welcome flow ends, the program needs a moment to notice: those keys count.
      if (isAuthorizedSelector(getState()) || document.querySelector("[role=dialog]"))
        return listening.abort();
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    addEventListener("keydown", drop, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [getState]);
}
