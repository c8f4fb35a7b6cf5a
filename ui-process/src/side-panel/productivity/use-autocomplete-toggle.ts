import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  setAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import { setAutocompleteStateForTerminalSession } from "#shared/state/terminals.ts";
import { getTerminal, selectIsAutocompleteEnabledForTerminal } from "#shared/state/terminals-selectors.ts";
import { useWorkspaceAnalyticsProperties } from "../../workspaces/workspace-context.tsx";

export type DisableChoice = "session" | "day" | "forever";

const DAY_MS = 86_400_000;

/** Switches autocomplete on for all terminals, or off for one session, for a day or for good. */
export function useAutocompleteToggle(terminalId: string) {
  const dispatch = useDispatch();
  const workspaceProperties = useWorkspaceAnalyticsProperties();
  const protocol = useSelector((state: RootState) => getTerminal(state, terminalId)?.connectionProtocol);
  const connectionID = useSelector((state: RootState) => getTerminal(state, terminalId)?.connectionId);
  const isEnabled = useSelector((state: RootState) =>
    selectIsAutocompleteEnabledForTerminal(state, terminalId, protocol),
  );
  const report = (autocompleteState: "enabled" | "disabled") =>
    dispatch(
      analytics("autocompleteSettingChanged", { autocompleteState, connectionID, ...workspaceProperties }),
    );

  return {
    /** A shared or replayed session has no line of the user's own to complete. */
    isAvailable: protocol !== "stream" && protocol !== "session-log",
    isEnabled,
    enable(): void {
      dispatch(setAutocompleteStateForTerminalSession({ terminalId, state: "follows-global-setting" }));
      dispatch(setAutocompleteDisabledUntilTimestamp(AUTOCOMPLETE_ACTIVATION_STATE.ENABLED));
      report("enabled");
    },
    disable(choice: DisableChoice): void {
      report("disabled");
      if (choice === "session")
        dispatch(setAutocompleteStateForTerminalSession({ terminalId, state: "disabled" }));
      else {
        const until = choice === "day" ? Date.now() + DAY_MS : AUTOCOMPLETE_ACTIVATION_STATE.DISABLED;
        dispatch(setAutocompleteDisabledUntilTimestamp(until));
      }
    },
  };
}
