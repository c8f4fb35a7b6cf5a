/*
 * Gives forms the store and runner as one memoized object, since a new identity would make them
 * reconnect and flush.
 */
import { useMemo } from "react";
import { useStore } from "react-redux";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { WindowStore } from "./window-saver.ts";

export function useWindowStore(): WindowStore {
  const store = useStore() as WindowStore["store"];
  const runner = useWorkflows();
  return useMemo(() => ({ store, runner }), [store, runner]);
}
