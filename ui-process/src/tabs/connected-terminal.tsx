/*
 * Joins a terminal's surface, its side panel and the panel of its connection attempt. Whether the
 * terminal is covered and whether typing is held come from the controller, reread when the
 * attempt's state reports a change; whether there is a session comes from the Redux store. The
 * covered state goes to the side panel and the surface, and also decides whether the connection
 * panel is drawn.
 */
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
  /** Undefined while there is no terminal to show. The panel keeps its forms meanwhile. */
  controller: ConnectionController | undefined;
  tabId: string;
  scheme: ColorSchemeRecord | undefined;
  onScreen: boolean;
  /** Dims the terminal while it has no session. */
  isDimmedWithoutSession?: boolean;
}

/**
 * Stands in for the subscription while there is no controller. It lives outside the component
 * because a new function on each render would make React subscribe again each time.
 */
const neverChanges = () => () => {};

/** A terminal that has a tab or a focus view for itself: beside its panel, and under the questions of its connection. */
export function ConnectedTerminal({
  controller,
  tabId,
  scheme,
  onScreen,
  isDimmedWithoutSession = false,
}: ConnectedTerminalProps) {
  const dispatch = useDispatch();
  const id = controller?.mediator.id ?? "";
  const isCovered = useSyncExternalStore(
    controller?.attempt.state.subscribe ?? neverChanges,
    () => controller?.isCovered ?? false,
  );
  // This shares the subscription to the attempt's state, so a change of the held typing shows up
  // with the next report of that state or the next render.
  const isTypingHeld = useSyncExternalStore(
    controller?.attempt.state.subscribe ?? neverChanges,
    () => controller?.mediator.heldTyping.isHolding ?? false,
  );
  // A terminal that is missing from the store counts as having no session.
  const hasSession = useSelector(
    (state: RootState) => getTerminal(state, id)?.connectionProcess === "succeeded",
  );
  // The key gives each terminal a fresh surface and connection panel, while the side panel around
  // them has none and so outlives a change of terminal. Without `isDimmedWithoutSession` the
  // surface is always active; with it, only during a session.
  return (
    <>
      <WithSidePanel
        mediator={controller?.mediator}
        tabId={tabId}
        scheme={scheme}
        onScreen={onScreen}
        isCovered={isCovered}
      >
        {controller && scheme && (
          <TerminalSurface
            key={id}
            controller={controller}
            scheme={scheme}
            onScreen={onScreen}
            isCovered={isCovered}
            isTypingHeld={isTypingHeld}
            terminalIsActive={hasSession || !isDimmedWithoutSession}
          />
        )}
      </WithSidePanel>
      {controller && isCovered && (
        <FlowPanel
          key={id}
          attempt={controller.attempt}
          isTabActive={onScreen}
          leavesKeyboard={isTypingHeld}
          onClose={() => dispatch(closeTerminal(id))}
        />
      )}
    </>
  );
}
