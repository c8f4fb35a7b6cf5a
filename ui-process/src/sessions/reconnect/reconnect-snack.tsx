import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { SnackNotification } from "#shared/state/snacks.ts";
import { reconnectHint } from "#shared/undo.ts";
import { Countdown } from "../../base/snacks/countdown.tsx";
import { Snack, useRemainingTime } from "../../base/snacks/snack.tsx";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { onRepeatedEnter } from "../../terminal/interrupted-typing.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import { isScrollingKey } from "../../terminal/terminal-keys.ts";
import { useWindowSingletons } from "../window-singletons.ts";
import { isReconnectKey, noteKeyWithoutSession } from "./reconnect-key.ts";
import {
  closeAllDisconnectedTerminals,
  selectIsActiveTerminalTabScheduledToReconnect,
  selectReconnectableTerminals,
} from "./reconnect-selectors.ts";

interface ReconnectSnackProps {
  snack: Extract<SnackNotification, { variant: "reconnect" }>;
  onRemove: () => void;
}

/** Offers to reconnect dropped terminals at once. It stays hidden until one of them is on screen. */
export function ReconnectSnack({ snack, onRemove }: ReconnectSnackProps) {
  const dispatch = useDispatch();
  const remaining = useRemainingTime(snack);
  const count = useSelectorWithWindowId(selectReconnectableTerminals).length;
  const isOnScreen = useSelectorWithWindowId(selectIsActiveTerminalTabScheduledToReconnect);
  const [isVisible, setVisible] = useState(isOnScreen);
  if (isOnScreen && !isVisible) setVisible(true);

  const cancel = () => {
    dispatch(reconnectHint.canceled({ id: snack.id }));
    onRemove();
  };
  useEffect(() => {
    if (count < 1) cancel();
  }, [count < 1]);
  useEffect(() => {
    const timer = setTimeout(onRemove, remaining);
    return () => clearTimeout(timer);
  }, []);
  return isVisible && count > 0 && <VisibleHint {...{ snack, count, cancel, onRemove }} />;
}

interface VisibleHintProps extends ReconnectSnackProps {
  count: number;
  cancel: () => void;
}

function VisibleHint({ snack, count, cancel, onRemove }: VisibleHintProps) {
  const dispatch = useDispatch();
  const remaining = useRemainingTime(snack);
  const hint = useRef<HTMLDivElement>(null);
  // Once it is removed from the list, the notice only fades out.
  const isListed = useSelector(({ snacks }: RootState) => snacks.some(({ id }) => id === snack.id));
  const scrollTerminal = useBorrowedFocus(hint, isListed);

  const reconnect = (connectionOrigin: string) => {
    dispatch(reconnectHint.processed({ id: snack.id, data: { connectionOrigin } }));
    onRemove();
  };
  const dismiss = (closingMethod: string) => {
    dispatch(analytics("hintClosed", { closingMethod, hintLevel: "Warn", hintMessage: "Disconnect" }));
    cancel();
  };
  const handleKeys = (event: KeyboardEvent) => {
    // The same keys as in the terminal, whose focus the notice has taken. A focused button handles its own keys.
    const isForTerminal = event.target === hint.current && event.key !== "Tab";
    if (isForTerminal) noteKeyWithoutSession(event.nativeEvent);
    if (isForTerminal && isReconnectKey(event.nativeEvent)) reconnect("Reconnect Hotkey");
    else if (isForTerminal && isScrollingKey(event.nativeEvent))
      scrollTerminal(event.key === "PageUp" ? -1 : 1);
    else if (event.key === "Escape") dismiss("Esc");
    else return;
    event.stopPropagation();
  };
  useEffect(() =>
    onRepeatedEnter.subscribe(({ target }) => {
      if (target === hint.current) reconnect("Reconnect Hotkey");
    }),
  );

  return (
    <Snack
      ref={hint}
      tabIndex={-1}
      onKeyDown={handleKeys}
      onClose={() => dismiss("Button")}
      start={remaining && <Countdown remaining={remaining} />}
      actions={
        <>
          <Button
            size="small"
            color="accent"
            aria-label="Force reconnect terminals"
            onClick={() => reconnect("Reconnect Button")}
          >
            Reconnect
          </Button>
          <Button
            size="small"
            color="regular"
            aria-label="Close all disconnected terminals"
            onClick={() => {
              cancel();
              dispatch(closeAllDisconnectedTerminals());
            }}
          >
            {count === 1 ? "Close terminal" : "Close terminals"}
          </Button>
        </>
      }
    >
      {count === 1 ? "1 session is disconnected" : `${count} sessions are disconnected`}
      {". "}
      <br />
      {" Initiating reconnection..."}
    </Snack>
  );
}

/**
 * Takes the focus from a terminal that has dropped, and from nothing else that the user may be typing into. Whoever had
 * it before gets it back, unless the user has moved it elsewhere meanwhile. Returns a function that scrolls that
 * terminal by pages.
 */
function useBorrowedFocus(borrower: RefObject<HTMLElement | null>, isAllowed: boolean) {
  const { mediatorPool, store } = useWindowSingletons();
  const dropped = useRef<TerminalApi>(undefined);
  useLayoutEffect(() => {
    const element = borrower.current;
    if (!isAllowed || !element) return;
    let owner = document.activeElement as HTMLElement | null;
    const rememberOwner = ({ relatedTarget }: FocusEvent) => {
      if (!element.contains(relatedTarget as Node | null)) owner = relatedTarget as HTMLElement | null;
    };
    element.addEventListener("focusin", rememberOwner);
    dropped.current = selectReconnectableTerminals(store.getState(), windowId())
      .map(({ id }) => mediatorPool.find(id)?.terminalApi)
      .find((terminalApi) => terminalApi?.textareaElement?.matches(":focus"));
    if (dropped.current) element.focus({ preventScroll: true });
    return () => {
      element.removeEventListener("focusin", rememberOwner);
      if (element.contains(document.activeElement)) owner?.focus({ preventScroll: true });
    };
  }, [borrower, isAllowed, mediatorPool, store]);
  return (pages: number) => dropped.current?.terminal.scrollPages(pages);
}
