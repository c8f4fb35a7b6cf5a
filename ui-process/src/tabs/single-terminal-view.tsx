import { useEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Action } from "#shared/actions/create-action.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { closeTerminalSidePanel } from "#shared/state/sidepanel.ts";
import {
  bellSoundSelector,
  maxScrollbackSize,
  scrollbackSizeSelector,
} from "#shared/state/terminal-settings.ts";
import { activateTerminal, reconnectTerminal } from "#shared/state/terminals.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import { ReconnectHotkey } from "../sessions/reconnect/reconnect-hotkey.tsx";
import { TerminalConnection } from "../sessions/terminal-connection.tsx";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { exitFromSearch } from "../terminal/search/search-actions.ts";
import { TerminalView } from "../terminal/terminal-view.tsx";
import { SearchOverlay } from "./search-overlay.tsx";

interface SingleTerminalViewProps {
  tabId: string;
  mediator: TerminalMediator;
  connection: Connection;
  /** The tab is the one that the window shows. */
  onScreen: boolean;
  onOutput: (terminalId: string) => void;
  scheme: ColorSchemeRecord;
  onCloseRequest: (tabId: string) => void;
}

const useStyles = defineStyles()({
  view: { position: "relative", height: "100%", overflow: "hidden" },
});

/** What the terminal takes from the settings; the replay of a recording has its own. */
function selectSingleTerminalViewProps(state: RootState, { protocol }: Connection) {
  const isReplay = protocol === "session-log";
  return {
    bellSound: !isReplay && bellSoundSelector(state),
    scrollback: isReplay ? maxScrollbackSize : scrollbackSizeSelector(state),
  };
}

/** A tab with one terminal: first its connection flow, then the live session. */
export function SingleTerminalView({
  tabId,
  mediator,
  connection,
  onScreen,
  onOutput,
  scheme,
  onCloseRequest,
}: SingleTerminalViewProps) {
  const { classes } = useStyles();
  const { terminalApi, id } = mediator;
  const bellSound = useSelector(
    (state: RootState) => selectSingleTerminalViewProps(state, connection).bellSound,
  );
  const scrollback = useSelector(
    (state: RootState) => selectSingleTerminalViewProps(state, connection).scrollback,
  );
  const flowState = useConnectionFlowState(mediator, connection);
  useFocus(mediator, onScreen, flowState === "closed");

  const isClosing = useRef(false);
  const requestClose = () => {
    if (isClosing.current) return;
    isClosing.current = true;
    onCloseRequest(tabId);
  };
  return (
    <div className={classes.view} style={{ background: scheme.backgroundColor }}>
      <TerminalView
        terminalApi={terminalApi}
        colorScheme={scheme}
        onScreen={onScreen}
        backspace={connection.host.backspace}
        bellSound={bellSound}
        scrollback={scrollback}
      />
      <SearchOverlay colorScheme={scheme} onScreen={onScreen} isCovered={flowState === "connecting"} />
      {flowState === "connecting" ? (
        <TerminalConnection
          key={id}
          mediator={mediator}
          onScreen={onScreen}
          onCloseRequest={requestClose}
          trackActivity
          connection={connection}
        />
      ) : (
        <ReconnectHotkey
          mediator={mediator}
          onCloseRequest={requestClose}
          singleTerminalConnection={connection}
          onOutput={onOutput}
        />
      )}
    </div>
  );
}

/** "connecting" until a shell is ready, and again while a dropped one reconnects. */
function useConnectionFlowState(mediator: TerminalMediator, connection: Connection): "connecting" | "closed" {
  const runner = useWorkflows();
  const [state, setState] = useState<"connecting" | "closed">(
    mediator.isShellReady ? "closed" : "connecting",
  );
  useEffect(() => {
    const listeners = new DisposableStore()
      .add(mediator.onShellReady.subscribe(() => setState("closed")))
      .add(
        listenToActions<ReturnType<typeof reconnectTerminal>["payload"]>(
          runner,
          reconnectTerminal.type,
          ({ payload }) => {
            if (payload?.terminalId !== mediator.id) return;
            setState("connecting");
            connection.analyticsHelper?.connectionInitiated({ connectionOrigin: payload.connectionOrigin });
          },
        ),
      );
    return () => listeners.dispose();
  }, [mediator, runner, connection]);
  return state;
}

/** Brings the keyboard to the terminal when it comes on screen, and back when a panel beside it closes. */
function useFocus(mediator: TerminalMediator, onScreen: boolean, isSessionShown: boolean): void {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { terminalApi, id } = mediator;
  const shown = useRef({ onScreen, isSessionShown });
  shown.current = { onScreen, isSessionShown };

  useEffect(() => {
    // A connection flow that is still asking keeps the focus.
    const focus = () => {
      if (shown.current.onScreen && shown.current.isSessionShown) terminalApi.focus();
    };
    const listeners = new DisposableStore().add(
      terminalApi.onAttachedToDomNode.subscribe(() => {
        if (!shown.current.onScreen) return;
        focus();
        dispatch(activateTerminal(id));
      }),
    );
    for (const { type } of [exitFromSearch, closeTerminalSidePanel] satisfies Pick<Action, "type">[]) {
      listeners.add(listenToActions(runner, type, focus));
    }
    return () => listeners.dispose();
  }, [mediator, terminalApi, dispatch, runner, id]);

  useEffect(() => {
    if (!onScreen) return;
    dispatch(activateTerminal(id));
  }, [onScreen, dispatch, id]);

  // A connection flow may take the focus once more just before it closes.
  useEffect(() => {
    if (!onScreen || !isSessionShown) return;
    const frame = requestAnimationFrame(() => terminalApi.focus());
    return () => cancelAnimationFrame(frame);
  }, [onScreen, isSessionShown, terminalApi]);
}
