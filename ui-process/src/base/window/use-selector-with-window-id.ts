import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { windowId } from "./window-identity.ts";

/** `useSelector` for a selector that also takes this window's id. */
export function useSelectorWithWindowId<Result>(
  selector: (state: RootState, windowId: number) => Result,
): Result {
  return useSelector((state: RootState) => selector(state, windowId()));
}
