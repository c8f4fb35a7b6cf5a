import type { Store } from "@reduxjs/toolkit";
import { OUTPUT_NOTICE_INTERVAL_MS } from "#shared/connecting/constants.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, isTerminalOnScreenSelector } from "#shared/state/terminals-selectors.ts";
import { throttle } from "#shared/throttle.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

/** Gives the tab of a terminal a dot when it prints something that the user does not see. */
export function markUnreadOutput(
  { id, onShellOutput }: TerminalMediator,
  { dispatch, getState }: Pick<Store<RootState>, "dispatch" | "getState">,
): DisposableStore {
  const isUnseen = () => !isTerminalOnScreenSelector(getState(), id);
  const mark = throttle(() => {
    if (isUnseen() && !getTerminal(getState(), id)?.hasUnreadOutput)
      dispatch(updateTerminal({ id, changes: { hasUnreadOutput: true } }));
  }, OUTPUT_NOTICE_INTERVAL_MS);
  return (
    new DisposableStore()
      .add(() => mark.cancel())
      // Asked before the throttle, whose last call may come after the user has left the tab.
      .add(onShellOutput.subscribe(() => void (isUnseen() && mark())))
  );
}
