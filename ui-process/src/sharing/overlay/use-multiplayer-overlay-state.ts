/*
 * Turns document-wide keys and presses into changes of one session's overlay. The state and type
 * live in the store and come in with the session; only the highlighted row, the typing tracker and
 * the timers are kept here. A key either chooses a row, which dispatches a control action, or
 * moves the overlay to another state through `show`, which stores state and type together. The
 * returned callbacks let the view do the same by mouse.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Action } from "#shared/actions/create-action.ts";
import {
  acceptControl,
  cancelControlRequest,
  EXPANDED_MENU_TYPES,
  makeMenuCompactIfExpanded,
  type OverlayState,
  rejectControl,
  requestControl,
  type SharedConnection,
  setMultiplayerTerminalMenuState,
  takeControlBack,
  updateControlRequestsSeen,
} from "#shared/state/multiplayer.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";
import { debounce } from "#shared/throttle.ts";
import { InterruptedTyping } from "../../terminal/interrupted-typing.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import { isModifierKey } from "../../terminal/terminal-keys.ts";
import type { Participants } from "../participants.tsx";
import { getOverlayType } from "./overlay-type.ts";

const AUTO_COLLAPSE_MS = 2000;
/** The click that has chosen a terminal is not meant for its overlay. */
const STEADY_MS = 500;

/**
 * For a user without control, repeated Escape goes round: full, compact, hidden, then full again.
 */
const afterEscape: Record<OverlayState, OverlayState> = {
  compact: "hidden",
  full: "compact",
  hidden: "full",
  closed: "full",
};

/** What the user's keys and clicks do to a session's overlay. */
export function useMultiplayerOverlayState(
  session: SharedConnection,
  { me, requesters }: Participants,
  terminalApi: TerminalApi,
) {
  const dispatch = useDispatch();
  const { sessionId, multiplayerTerminalMenuState: state, multiplayerTerminalMenuType: type } = session;
  // Until the user is found among the participants, they count as neither host nor owner and have
  // no request.
  const { isHost = false, isControlOwner: hasControl = false, requestId: ownRequestId } = me ?? {};
  const areOthersAsking = requesters.length > 0;
  /** The row after the last request is "Reject all". */
  const [chosenIndex, setActiveIndex] = useState(0);
  // The list can shrink under the highlight. With row 3 chosen and one requester left, this gives
  // 1, which is "Reject all", instead of a row that is gone.
  const activeIndex = Math.min(chosenIndex, requesters.length);
  const ownsKeyboard = type === "control-requested-by-participants" || EXPANDED_MENU_TYPES.includes(type);

  const [typing] = useState(() => new InterruptedTyping());
  const collapseSoon = useMemo(
    () => debounce(() => void dispatch(makeMenuCompactIfExpanded({ sessionId })), AUTO_COLLAPSE_MS),
    [dispatch, sessionId],
  );
  // Drops a pending collapse when the session changes or the overlay unmounts, so it cannot fire
  // later.
  useEffect(() => collapseSoon.cancel, [collapseSoon]);
  // The next list of requests must not open with "Reject all" under the key that accepts.
  useEffect(() => void (areOthersAsking || setActiveIndex(0)), [areOthersAsking]);

  function show(next: OverlayState): void {
    const position = { isHost, hasControl, hasOwnRequest: ownRequestId !== undefined, areOthersAsking };
    dispatch(
      setMultiplayerTerminalMenuState({ sessionId, state: next, type: getOverlayType(next, position) }),
    );
  }

  function getRowAction(source: string, index: number): Action | undefined {
    if (type === "participant-viewing-expanded") return requestControl({ sessionId, source });
    if (type === "host-viewing-expanded") return takeControlBack({ sessionId, source });
    if (type === "requesting-control-expanded" && ownRequestId) {
      return cancelControlRequest({ sessionId, requestId: ownRequestId });
    }
    if (type !== "control-requested-by-participants") return undefined;
    // The index after the last requester finds nothing, and that stands for "Reject all".
    const requestId = requesters[index]?.requestId;
    return requestId ? acceptControl({ sessionId, requestId, source }) : rejectControl({ sessionId });
  }

  function chooseRow(source: "Shortcut" | "Autocomplete", index = activeIndex): void {
    const action = getRowAction(source, index);
    if (action) dispatch(action);
  }

  function takeEscape(): void {
    collapseSoon.cancel();
    // With control and nobody asking, Escape changes nothing in the overlay. With requests
    // waiting, it toggles between full and hidden.
    if (!hasControl) show(afterEscape[state]);
    else if (areOthersAsking) {
      show(state === "full" ? "hidden" : "full");
      // `state` still holds the value of this render, so the check is right even though `show` has
      // just dispatched a new one.
      if (state === "full") dispatch(updateControlRequestsSeen({ sessionId, seenByHost: false }));
    }
  }

  /** A viewer who types learns who holds control, and how to ask for it. */
  function takeTyping(): void {
    if (type === "start-typing-expanded") show("hidden");
    else if (state === "compact" && !hasControl) show("full");
    // Restarted by each key, so the panel collapses two seconds after the last one, not the first.
    if (!hasControl) collapseSoon();
  }

  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, shiftKey, target, timeStamp } = event;
    if (target !== terminalApi.textareaElement || isModifierKey({ key })) return;
    // A request can come up at any key, and whoever is typing has not answered it.
    if (type === "control-requested-by-participants" && typing.takes(timeStamp)) return;
    const isOwnKey = ["ArrowUp", "ArrowDown", "Escape"].includes(key) || (key === "Enter" && shiftKey);
    if (!isOwnKey || !ownsKeyboard) typing.begin(timeStamp);
    // Plain Enter counts as typing for the tracker but does not open the panel or restart the
    // timer.
    if (!isOwnKey) return void (key !== "Enter" && takeTyping());
    if (key === "Escape") takeEscape();
    // Escape has done its work by now, but while the overlay does not own the keyboard the event
    // goes on to the terminal as well.
    if (!ownsKeyboard) return;
    event.preventDefault();
    event.stopPropagation();
    if (key === "Enter") chooseRow("Shortcut");
    if (key === "ArrowUp") setActiveIndex(Math.max(activeIndex - 1, 0));
    if (key === "ArrowDown") setActiveIndex(Math.min(activeIndex + 1, requesters.length));
  });

  const activeTerminalId = useSelector((all: RootState) => getActiveTerminal(all, session.windowId)?.id);
  const activatedAt = useRef(0);
  useEffect(() => {
    activatedAt.current = Date.now();
  }, [activeTerminalId]);
  const takePress = useEffectEvent(({ target }: PointerEvent) => {
    const isOutside = !(target as Element).closest("[data-sharing-overlay]");
    // If a terminal became active at 1000 ms, a press at 1300 is ignored, and one at 1600 closes
    // the panel.
    if (state !== "full" || !isOutside || Date.now() - activatedAt.current < STEADY_MS) return;
    show(hasControl ? "hidden" : "compact");
  });

  // Attached once: the effect events read the latest render, so no dependencies are needed.
  // Capturing on the document puts `takeKey` ahead of the terminal's own key handling, which is
  // what lets `stopPropagation` keep a key from it.
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    document.addEventListener("keydown", (event) => takeKey(event), options);
    document.addEventListener("pointerdown", (event) => takePress(event), options);
    return () => listening.abort();
  }, []);

  function expand(): void {
    // Otherwise a timer left from earlier typing could collapse the panel just after it was
    // opened.
    collapseSoon.cancel();
    show("full");
    terminalApi.focus();
  }

  return { type, activeIndex, setActiveIndex, chooseRow, expand };
}
