/*
 * Draws the notification panel at the end of the page's body, either as the whole list or as one
 * message that has popped up. It slides in when it mounts; as a list it also takes the focus,
 * reports that it was opened and asks for new messages. What it shows comes from the parent, to
 * which clicks and dismissals are handed back. The mount effects run once, so a change between
 * list and message needs a new instance.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useDispatch } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { getInAppMessages, inAppMessageListScreenOpened } from "#shared/state/in-app-messages.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import { themeColors, useTerminalThemeColorsContext } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { inDark } from "../../kit/shared-rules.ts";
import { BellIcon } from "./bell-icons.tsx";
import { BellNotificationItem } from "./notification-cards.tsx";
import type { BellMessage } from "./use-bell-notifications.ts";

/** A faster check would only flicker. */
const SHORTEST_REFRESH_MS = 1200;
const SLIDE_PER_CARD = 100;
const TOP = 46;

/**
 * Puts the shared prefix before each name: "title-color" becomes
 * "--bell-notification-title-color".
 */
const tokens = (colors: Record<string, string>) =>
  Object.fromEntries(Object.entries(colors).map(([name, color]) => [`--bell-notification-${name}`, color]));

/**
 * The panel's tokens refer to general variables such as `--text-primary`. The `terminal` class
 * redefines those on the same element, so the tokens take the terminal's colors without being
 * listed again. In the dark theme only the shadow differs.
 */
const useStyles = defineStyles()({
  panel: {
    position: "fixed",
    top: TOP,
    right: 8,
    // Below dialogs, which some of the buttons open.
    zIndex: 1250,
    width: 320,
    maxWidth: "calc(100vw - 16px)",
    maxHeight: `calc(100vh - ${TOP + 20}px)`,
    overflowY: "auto",
    border: "1px solid var(--bell-notification-border-color)",
    borderRadius: "var(--corner-radius-large)",
    outline: "none",
    background: "var(--bell-notification-background-color)",
    boxShadow: "var(--bell-notification-shadow)",
    color: "var(--bell-notification-body-color)",
    fontSize: 13,
    lineHeight: "19px",
    "& ul": { margin: 0, padding: 0, listStyle: "none" },
    ...tokens({
      "body-color": "var(--text-secondary)",
      "title-color": "var(--text-primary)",
      "date-color": "var(--text-secondary)",
      "instant-close-btn-color": "var(--text-secondary)",
      "instant-close-btn-color-hover": "var(--text-primary)",
      "error-color": "var(--text-error)",
      "background-color": "var(--surface-highest)",
      "border-color": "var(--border-basic)",
      "divider-color": "var(--border-basic)",
      shadow: "0 10px 30px var(--black-a15)",
    }),
    [inDark]: tokens({ shadow: "0 10px 30px var(--black-a50)" }),
  },
  terminal: {
    "--text-primary": themeColors.foregroundColor,
    "--text-secondary": `color-mix(in srgb, ${themeColors.foregroundColor} 70%, transparent)`,
    "--surface-highest": themeColors.backgroundColor,
    "--border-basic": themeColors.foregroundColorA20,
  },
  status: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    minHeight: 60,
    "ul:empty + &": { minHeight: 100 },
  },
});

interface PresenterProps {
  notifications: BellMessage[];
  /** The list, unlike a message that has popped up, asks the service for more when it opens. */
  isList: boolean;
  themeColorsState: ThemeColorsState;
  onNotificationClick(message: BellMessage): void;
  onNotificationDismiss(message: BellMessage): void;
}

export function NotificationBellPresenter({
  notifications,
  isList,
  themeColorsState,
  ...props
}: PresenterProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { terminalColors } = useTerminalThemeColorsContext();
  const panel = useRef<HTMLElement>(null);
  // Starts as true for the list, so that the text for an empty list does not appear before the
  // service has been asked.
  const [isLoading, setLoading] = useState(isList);

  // A layout effect runs before the browser paints, so the panel is not seen in its final place
  // before it slides.
  useLayoutEffect(() => {
    // The more cards, the longer the way: three start at -300px, and an empty panel counts as one
    // card and starts at -100px.
    const marginTop = `${-SLIDE_PER_CARD * Math.max(notifications.length, 1)}px`;
    // The empty last keyframe stands for the element's own style, so the slide ends wherever the
    // stylesheet puts the panel.
    panel.current!.animate([{ opacity: 0, marginTop }, {}], {
      duration: 200,
      easing: "cubic-bezier(0.33, 0.67, 0.67, 1)",
    });
  }, []);
  useEffect(() => {
    if (!isList) return;
    // The panel is at the end of the page, where the keyboard would take long to reach it.
    const opener = document.activeElement as HTMLElement | null;
    // The opener has to be read before this call, after which the panel itself is the active
    // element.
    panel.current!.focus();
    dispatch(inAppMessageListScreenOpened());
    // The pause runs alongside the request, so the longer of the two counts: an answer after 300
    // ms still shows the spinner for 1200 ms, and one after 2000 ms adds no wait.
    const pause = new Promise((resolve) => setTimeout(resolve, SHORTEST_REFRESH_MS));
    // `allSettled` also ends the spinner when the request fails; the messages already in the store
    // then stay on show.
    void Promise.allSettled([dispatchRequest(runner, getInAppMessages, undefined), pause]).then(() =>
      setLoading(false),
    );
    return () => {
      // The focus falls to the body when the panel that held it is removed. If the user has
      // already moved on to another element, it is left there.
      if (document.activeElement === document.body) opener?.focus();
    };
  }, []);

  // The portal places the panel outside the bell's own element, so `data-bell-panel` is how the
  // bell recognizes a press inside it.
  return createPortal(
    <section
      ref={panel}
      data-bell-panel
      tabIndex={-1}
      aria-label="Notifications"
      aria-live="polite"
      className={cx(classes.panel, themeColorsState === "terminal" && cx(terminalColors, classes.terminal))}
    >
      <ul>
        {notifications.map((message) => (
          <BellNotificationItem
            key={message.id}
            message={message}
            onClick={() => props.onNotificationClick(message)}
            onDismiss={() => props.onNotificationDismiss(message)}
          />
        ))}
      </ul>
      {isLoading && (
        <div className={classes.status}>
          <CircularProgress size={20} />
          Checking for notifications...
        </div>
      )}
      {!isLoading && notifications.length === 0 && (
        <div className={classes.status}>
          <BellIcon />
          You have no notifications.
        </div>
      )}
    </section>,
    document.body,
  );
}
