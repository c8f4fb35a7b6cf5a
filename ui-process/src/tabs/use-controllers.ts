import { useCallback, useMemo, useSyncExternalStore } from "react";
import type { ConnectionController } from "../sessions/connection-controller.ts";
import { useWindowSingletons } from "../sessions/window-singletons.ts";

/** The controllers of these terminals, by terminal. Each comes a moment after the record of its terminal. */
export function useControllers(terminalIds: readonly string[]): ReadonlyMap<string, ConnectionController> {
  const { controllerMap } = useWindowSingletons();
  const present = useSyncExternalStore(
    useCallback((onChange: () => void) => controllerMap.onAdded.subscribe(onChange), [controllerMap]),
    () => terminalIds.filter((id) => controllerMap.has(id)).join(),
  );
  return useMemo(
    () => new Map(controllerMap.entries().filter(([id]) => terminalIds.includes(id))),
    [controllerMap, present],
  );
}
