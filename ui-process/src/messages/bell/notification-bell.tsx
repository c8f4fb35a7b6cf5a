/*
 * Draws the bell and decides what its panel shows: the newest unseen instant message if there is
 * one, or else the list while it is open. The messages come from the store through a hook, and
 * presses and dismissals go back there as actions. A handled message thus moves or disappears with
 * the store's next state. Local state holds only whether the list is open.
 */
import { useEffect, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import {
  inAppMessageDetailsPressed,
  markAsSeen,
  removeInAppMessages,
} from "#shared/state/in-app-messages.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { adaptiveTerminalColorsTokens, type ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { TabControl } from "../../tabs/tab-control.tsx";
import { ActiveBellIcon, BellIcon } from "./bell-icons.tsx";
import { type BellMessage, useBellNotifications } from "./use-bell-notifications.ts";

/**
 * The panel's code is imported only when a panel is first drawn.
 */
const NotificationBellPresenter = loadOnFirstUse(
  async () => (await import("./notification-bell-presenter.tsx")).NotificationBellPresenter,
);

const { tabButtonIcon, tabButtonIconHover, tabButtonIconBackgroundHover } = adaptiveTerminalColorsTokens;

const useStyles = defineStyles()({
  place: { display: "flex", flexShrink: 0 },
  button: {
    "--tab-control-size": "30px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: tabButtonIcon.value,
    "&:hover, &[aria-pressed=true]": {
      background: tabButtonIconBackgroundHover.value,
      color: tabButtonIconHover.value,
    },
  },
});

/** The button of the top bar that shows what the service and the program have to say. */
export function NotificationBell({ themeColorsState = "vaultTab" }: { themeColorsState?: ThemeColorsState }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // Takes just the first instant message; the next one follows when this one has been marked as
  // seen.
  const {
    activeInstantNotifications: [instant],
    listedNotifications,
  } = useBellNotifications();
  const [isOpen, setOpen] = useState(false);
  const bell = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!isOpen) return;
    // A press on the bell itself is left out, or it would close the list here and the click that
    // follows would open it again.
    const closeBeside = ({ target }: Event) => {
      if (!bell.current?.contains(target as Node) && !(target as Element).closest("[data-bell-panel]"))
        setOpen(false);
    };
    const closeByEscape = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      // The focus may still be in a terminal, for which this key is not meant.
      event.stopPropagation();
      setOpen(false);
    };
    const listening = new AbortController();
    // Capturing on the window comes before the handlers of the elements inside, which is what lets
    // Escape be held back from them. One abort removes both listeners.
    addEventListener("pointerdown", closeBeside, { capture: true, signal: listening.signal });
    addEventListener("keydown", closeByEscape, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [isOpen]);

  // Marks the message as seen but does not remove it, so an instant one moves to the list.
  const dismiss = ({ id }: BellMessage) => {
    dispatch(markAsSeen.request(id));
    setOpen(false);
  };
  const press = (message: BellMessage) => {
    const { id, action = "", actionHandler, is_dismissible, message_attributes } = message;
    dispatch(
      inAppMessageDetailsPressed({
        teamMemberID: message_attributes?.user_email,
        messageAction: action,
        auto: false,
      }),
    );
    // A message is removed only if it is dismissible and has no handler. Any other is marked as
    // seen, before its handler runs.
    if (actionHandler || !is_dismissible) {
      dismiss(message);
      actionHandler?.();
    } else {
      dispatch(removeInAppMessages.request([id]));
      // `listedNotifications` is still the list of this render, so it closes when the pressed
      // message was its only entry.
      if (listedNotifications.every((listed) => listed.id === id)) setOpen(false);
    }
  };

  // The key gives each popped-up message a fresh panel with its own slide. While one is up, the
  // button does nothing.
  return (
    <div ref={bell} className={classes.place}>
      <TabControl
        label="Notifications"
        isPressed={isOpen}
        className={classes.button}
        onClick={() => !instant && setOpen(!isOpen)}
      >
        {listedNotifications.length > 0 ? <ActiveBellIcon data-active /> : <BellIcon />}
      </TabControl>
      {(instant || isOpen) && (
        <NotificationBellPresenter
          key={instant?.id ?? "list"}
          notifications={instant ? [instant] : listedNotifications}
          isList={!instant}
          themeColorsState={themeColorsState}
          onNotificationClick={press}
          onNotificationDismiss={dismiss}
        />
      )}
    </div>
  );
}
