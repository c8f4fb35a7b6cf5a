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
    const drop = (event: Event) => {
      if (isAuthorizedSelector(getState()) || document.querySelector("[role=dialog]")) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    addEventListener("keydown", drop, { capture: true });
    return () => removeEventListener("keydown", drop, { capture: true });
  }, [getState]);
}
