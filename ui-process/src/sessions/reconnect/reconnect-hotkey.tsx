import { useEffect } from "react";
import { useStore } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import { OUTPUT_NOTICE_INTERVAL_MS } from "#shared/connecting/constants.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { reconnectTerminal } from "#shared/state/terminals.ts";
import { isTerminalOnScreenSelector } from "#shared/state/terminals-selectors.ts";
import { throttle } from "#shared/throttle.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { sessionDropped } from "../session-steps.ts";
import type { TerminalMediator } from "../terminal-mediator.ts";
import { isReconnectKey } from "./reconnect-key.ts";

interface ReconnectHotkeyProps {
  mediator: TerminalMediator;
  singleTerminalConnection?: Connection;
  onCloseRequest: () => void;
  /** The terminal of this id has printed something while it was not on screen. */
  onOutput: (terminalId: string) => void;
}

/** Watches a live session; once it has dropped, Space or Enter reconnects it. */
export function ReconnectHotkey({
  mediator,
  singleTerminalConnection,
  onCloseRequest,
  onOutput,
}: ReconnectHotkeyProps) {
  const { dispatch, getState } = useStore<RootState>();
  const { id, terminalApi } = mediator;

  useEffect(() => {
    let hasFailed = false;
    let hasEnded = false;
    const tellOutput = throttle(() => onOutput(id), OUTPUT_NOTICE_INTERVAL_MS);
    const listeners = new DisposableStore()
      .add(() => tellOutput.cancel())
      // Asked before the throttle, whose last call may come after the user has left the tab.
      .add(mediator.onShellOutput(() => isTerminalOnScreenSelector(getState(), id) || tellOutput()))
      .add(
        mediator.onError((error) => {
          if (hasFailed || error.isCancelError()) return;
          hasFailed = true;
          for (const action of sessionDropped(id, singleTerminalConnection)) dispatch(action);
        }),
      )
      .add(
        mediator.onDisconnect(() => {
          if (!hasEnded) onCloseRequest();
          hasEnded = true;
        }),
      )
      .add(
        terminalApi.onKeyboardEvent.subscribe((event) => {
          if (!hasFailed || !isReconnectKey(event)) return;
          event.preventDefault();
          dispatch(reconnectTerminal({ terminalId: id, connectionOrigin: "Reconnect Hotkey" }));
          dispatch(removeTerminalFromReconnectQueue({ id }));
        }),
      );
    return () => listeners.dispose();
  }, [mediator]);
  return null;
}
