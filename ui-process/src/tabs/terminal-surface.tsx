import { useEffect, useSyncExternalStore } from "react";
import { useSelector } from "react-redux";
import { getConnectionByTerminalId } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { closeTerminalSidePanel } from "#shared/state/sidepanel.ts";
import {
  bellSoundSelector,
  maxScrollbackSize,
  scrollbackSizeSelector,
} from "#shared/state/terminal-settings.ts";
import { selectIsAutocompleteEnabledForTerminal } from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import type { ConnectionController } from "../sessions/connection-controller.ts";
import { MultiplayerTerminalOverlay } from "../sharing/lazy-views.ts";
import { earlyTyping } from "../terminal/early-typing.ts";
import { TerminalFloatingLayer } from "../terminal/floating/terminal-floating-layer.tsx";
import { isKeyboardHeld } from "../terminal/keyboard-holder.ts";
import { exitFromSearch } from "../terminal/search/search-actions.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import { TerminalView } from "../terminal/terminal-view.tsx";
import { focusActiveTerminal } from "./tab-actions.ts";

interface TerminalSurfaceProps {
  controller: ConnectionController;
  scheme: ColorSchemeRecord;
  onScreen: boolean;
  /** Of the terminals in its tab, it is the one that the user works in. */
  isFocused?: boolean;
  /** A connection flow lies over it. */
  isCovered: boolean;
  /** It has the keyboard even so. */
  isTypingHeld?: boolean;
  terminalIsActive?: boolean;
  isInSplitView?: boolean;
}

const TerminalAutocompletePopup = loadOnFirstUse(
  async () => (await import("../autocomplete/terminal-autocomplete-popup.tsx")).TerminalAutocompletePopup,
);

const useStyles = defineStyles()({
  layer: { position: "absolute", inset: 0 },
});

/** A terminal as a tab, a pane and a focus view show it. */
export function TerminalSurface({
  controller,
  scheme,
  onScreen,
  isFocused = true,
  isCovered,
  isTypingHeld = false,
  terminalIsActive,
  isInSplitView = false,
}: TerminalSurfaceProps) {
  const { attempt, mediator } = controller;
  const { terminalApi } = mediator;
  const connection = useSyncExternalStore(attempt.state.subscribe, () => controller.connection);
  const { classes } = useStyles();
  const isReplay = connection.protocol === "session-log";
  const bellSound = useSelector(bellSoundSelector);
  const scrollback = useSelector(scrollbackSizeSelector);
  const session = useSelector((state: RootState) => getConnectionByTerminalId(state, terminalApi.id));
  const hasAutocomplete = useSelector((state: RootState) =>
    selectIsAutocompleteEnabledForTerminal(state, terminalApi.id, connection.protocol),
  );
  useTerminalAutoFocus(terminalApi, onScreen && isFocused && (!isCovered || isTypingHeld), isCovered);
  return (
    <TerminalFloatingLayer id={terminalApi.id} className={classes.layer}>
      <TerminalView
        terminalApi={terminalApi}
        colorScheme={scheme}
        onScreen={onScreen}
        terminalIsActive={terminalIsActive}
        backspace={connection.host.backspace}
        bellSound={bellSound && !isReplay}
        scrollback={isReplay ? maxScrollbackSize : scrollback}
      />
      {onScreen && session && (
        <MultiplayerTerminalOverlay session={session} terminalApi={terminalApi} colorScheme={scheme} />
      )}
      {hasAutocomplete && (
        <TerminalAutocompletePopup
          key={terminalApi.id}
          mediator={mediator}
          colorScheme={scheme}
          isInSplitView={isInSplitView}
        />
      )}
    </TerminalFloatingLayer>
  );
}

/** Brings the keyboard to the terminal, and back after it was moved on the page or a panel over or beside it has closed. */
function useTerminalAutoFocus(terminalApi: TerminalApi, isWanted: boolean, isCovered: boolean): void {
  const runner = useWorkflows();
  useEffect(() => {
    if (!isWanted) return;
    const focus = () => {
      if (!isKeyboardHeld()) terminalApi.focus();
    };
    // Taking the focus costs a layout. While a new terminal opens, that waits for its connection to begin, and the keys are
    // kept.
    if (!isCovered || !earlyTyping.isExpecting) focus();
    // The questions of a connection may take the keyboard once more just before they go.
    const frame = requestAnimationFrame(focus);
    const listeners = new DisposableStore()
      .add(() => cancelAnimationFrame(frame))
      .add(terminalApi.onAttachedToDomNode.subscribe(focus));
    for (const { type } of [exitFromSearch, closeTerminalSidePanel, focusActiveTerminal]) {
      listeners.add(listenToActions(runner, type, focus));
    }
    return () => listeners.dispose();
  }, [terminalApi, isWanted, isCovered, runner]);
}
