/*
 * Draws one notification as a list item. The message's action decides between a plain card, with
 * its text and perhaps a button, and a card that lets a waiting team member in. Both put their
 * content into the same frame, which adds the icon, the title, and a close button or a date. What
 * a press means for the message is left to the caller; the access card also opens a dialog of its
 * own.
 */
import { mdiAccountKey, mdiAlertCircle, mdiBullhornVariant, mdiFingerprint, mdiShieldLock } from "@mdi/js";
import type { ReactNode } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { createDateTimeFormatter } from "#shared/date-time-format.ts";
import {
  LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS,
  LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED,
  MESSAGE_ACTION_KEX,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
} from "#shared/state/in-app-messages.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { CloseButton } from "../../kit/buttons/close-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { useHandledClick } from "../../kit/hooks/use-handled-click.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { ExternalLinkIcon } from "../../kit/icons/interface-icons.tsx";
import { Fade } from "../../kit/layout/movements.tsx";
import { UserListItem } from "../../kit/lists/user-list-item.tsx";
import type { BellMessage } from "./use-bell-notifications.ts";

const AlertIcon = createPathIcon("AlertIcon", mdiAlertCircle);
const NewsIcon = createPathIcon("NewsIcon", mdiBullhornVariant);
/**
 * Keyed by the message's action. An action that is not listed here gets the news icon.
 */
const titleIcons = new Map([
  [MESSAGE_ACTION_KEX, createPathIcon("AccessIcon", mdiAccountKey)],
  [MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO, createPathIcon("EncryptionIcon", mdiShieldLock)],
  [LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS, createPathIcon("BiometricIcon", mdiFingerprint)],
  [LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED, AlertIcon],
]);

/**
 * `pre-line` keeps the line breaks of a message's text, and `anywhere` breaks long words that
 * would not fit the narrow panel. The divider is drawn only between neighboring cards, so there is
 * none above the first. The blue applies to direct children of the header, which leaves the icon
 * inside the close button alone.
 */
const useStyles = defineStyles()({
  card: {
    display: "flex",
    flexDirection: "column",
    gap: 8,
    margin: "0 15px",
    padding: "15px 0",
    overflowWrap: "anywhere",
    whiteSpace: "pre-line",
    "& + &": { borderTop: "1px solid var(--bell-notification-divider-color)" },
  },
  header: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    color: "var(--bell-notification-title-color)",
    "& > svg": { flexShrink: 0, color: "var(--blue)" },
  },
  title: { flex: 1, margin: 0, fontSize: 14, fontWeight: 700 },
  date: { flexShrink: 0, color: "var(--bell-notification-date-color)", fontSize: 12 },
  close: {
    margin: -5,
    color: "var(--bell-notification-instant-close-btn-color)",
    "&:hover": { color: "var(--bell-notification-instant-close-btn-color-hover)" },
  },
  member: {
    minHeight: 0,
    padding: "2px 0",
    color: "var(--bell-notification-title-color)",
    "&:hover": { background: "none" },
  },
  memberName: { fontSize: 12 },
  error: { display: "flex", alignItems: "center", gap: 6, color: "var(--bell-notification-error-color)" },
});

/**
 * The caller has already bound both callbacks to the message, so they take no arguments.
 */
interface CardProps {
  message: BellMessage;
  onClick(): void;
  onDismiss(): void;
}

export function BellNotificationItem(props: CardProps) {
  return props.message.action === MESSAGE_ACTION_KEX ? (
    <GrantAccessNotification {...props} />
  ) : (
    <InAppMessageNotification {...props} />
  );
}

/**
 * The frame leaves out `onClick` because the main button belongs to the content that each card
 * passes in.
 */
function NotificationCard({
  message,
  onDismiss,
  children,
}: Omit<CardProps, "onClick"> & { children: ReactNode }) {
  const { classes } = useStyles();
  const { action = "", title, instant, is_seen, created_at } = message;
  const TitleIcon = titleIcons.get(action) ?? NewsIcon;
  // Only an instant message that has not been seen can be closed. Otherwise the same place holds
  // the day, such as "Mar 5" in English, and stays empty if `created_at` is undefined.
  return (
    <li className={classes.card}>
      <div className={classes.header}>
        <TitleIcon />
        <h3 className={classes.title}>{title}</h3>
        {instant && !is_seen ? (
          <CloseButton size="small" className={classes.close} onClick={onDismiss} />
        ) : (
          <span className={classes.date}>
            {created_at && createDateTimeFormatter({ month: "short", day: "numeric" }).format(created_at)}
          </span>
        )}
      </div>
      {children}
    </li>
  );
}

/**
 * The body is rendered as plain text, so markup in it appears literally. Without a `button_name`
 * there is no button, and `onClick` is then never called.
 */
function InAppMessageNotification({ message, onClick, onDismiss }: CardProps) {
  const leadsOutside = message.action === LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED;
  return (
    <NotificationCard message={message} onDismiss={onDismiss}>
      {message.body}
      {message.button_name && (
        <Button fullWidth size="medium" rightIcon={leadsOutside && <ExternalLinkIcon />} onClick={onClick}>
          {message.button_name}
        </Button>
      )}
    </NotificationCard>
  );
}

/** For a member of the team who waits for access to its vaults. */
function GrantAccessNotification({ message, onClick, onDismiss }: CardProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // The attributes may be missing as a whole. The row and the dialog then get the number 0 and an
  // empty email instead of undefined.
  const { user_pk: user_id = 0, user_email: email = "", full_name } = message.message_attributes ?? {};
  // The error line at the bottom of the card follows this hook's `status`.
  const { handleClick, status } = useHandledClick({
    async onClick() {
      dispatch(
        analytics("confirmAccessButtonPressed", {
          confirmAccessButtonLocation: "Pop-up Notification",
          teamMemberID: email,
        }),
      );
      // The bell hears of the press first, so the message is marked as seen or removed before the
      // dialog is requested.
      onClick();
      // The dialog opens only in the window where the button was pressed, starts from this member,
      // and does not close on a click beside it.
      dispatch(
        showDialogImpl.request({
          dialog: "GrantVaultsAccess",
          target: windowId(),
          props: { firstUserId: user_id },
          options: { closeOnBackdropClick: false },
        }),
      );
    },
  });
  // The row is a `div` because the card around it is already the list item. The error text is in
  // the page only while it is shown or fading.
  return (
    <NotificationCard message={message} onDismiss={onDismiss}>
      <UserListItem
        component="div"
        user={{ user_id, email, full_name }}
        iconSize="large"
        className={classes.member}
        titleClassName={classes.memberName}
      />
      <Button fullWidth size="medium" color="accent" onClick={handleClick}>
        Confirm access
      </Button>
      <Fade in={status === "error"} timeout={300} mountOnEnter unmountOnExit>
        <div className={classes.error}>
          <AlertIcon />
          Something went wrong. Try again.
        </div>
      </Fade>
    </NotificationCard>
  );
}
