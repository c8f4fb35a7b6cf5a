import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { windowId } from "./window-identity.ts";

/** Reads the state with a selector that needs to know in which window it is asked. */
export function useSelectorWithWindowId<Result>(
  selector: (state: RootState, windowId: number) => Result,
): Result {
  return useSelector((state: RootState) => selector(state, windowId()));
}
