import { useSelector } from "react-redux";
import { isControlledByAnother } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";

/** Whether the user can only watch this terminal, so that no snippet may be typed into it. */
export function useIsInputLocked({ id }: TerminalMediator): boolean {
  return useSelector(
    (state: RootState) =>
      getTerminal(state, id)?.connectionProtocol === "session-log" || isControlledByAnother(state, id),
  );
}
