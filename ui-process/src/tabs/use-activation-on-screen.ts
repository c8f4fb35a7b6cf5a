import { useEffect, useEffectEvent } from "react";
import { useDispatch } from "react-redux";
import { activateTerminal } from "#shared/state/terminals.ts";

/**
 * Makes a tab's terminal the active one when the tab comes on screen, and when the user comes back to its window: all
 * windows have only one, and the focus may be in a field beside the terminal.
 */
export function useActivationOnScreen(terminalId: string | undefined, onScreen: boolean): void {
  const dispatch = useDispatch();
  const activate = useEffectEvent(() => terminalId && dispatch(activateTerminal(terminalId)));
  useEffect(() => {
    if (!onScreen) return;
    const onWindowFocus = () => void activate();
    onWindowFocus();
    addEventListener("focus", onWindowFocus);
    return () => removeEventListener("focus", onWindowFocus);
  }, [onScreen]);
}
