import { useSyncExternalStore } from "react";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { FlowPanel } from "../connection-flow/flow-panel.tsx";
import type { ConnectionController } from "../sessions/connection-controller.ts";
import { WithSidePanel } from "../side-panel/with-side-panel.tsx";
import { TerminalSurface } from "./terminal-surface.tsx";

interface ConnectedTerminalProps {
  controller: ConnectionController;
  tabId: string;
  scheme: ColorSchemeRecord;
  onScreen: boolean;
  /** Dims the terminal while it has no session. */
  isDimmedWithoutSession?: boolean;
}

/** A terminal that has a tab or a focus view for itself: beside its panel, and under the questions of its connection. */
export function ConnectedTerminal({
  controller,
  tabId,
  scheme,
  onScreen,
  isDimmedWithoutSession = false,
}: ConnectedTerminalProps) {
  const dispatch = useDispatch();
  const { attempt, mediator } = controller;
  const isCovered = useSyncExternalStore(attempt.state.subscribe, () => controller.isCovered);
  const hasSession = useSelector(
    (state: RootState) => getTerminal(state, mediator.id)?.connectionProcess === "succeeded",
  );
  return (
    <>
      <WithSidePanel
        mediator={mediator}
        tabId={tabId}
        scheme={scheme}
        onScreen={onScreen}
        isCovered={isCovered}
      >
        <TerminalSurface
          controller={controller}
          scheme={scheme}
          onScreen={onScreen}
          isCovered={isCovered}
          terminalIsActive={hasSession || !isDimmedWithoutSession}
        />
      </WithSidePanel>
      {isCovered && (
        <FlowPanel
          attempt={attempt}
          isTabActive={onScreen}
          onClose={() => dispatch(closeTerminal(mediator.id))}
        />
      )}
    </>
  );
}
