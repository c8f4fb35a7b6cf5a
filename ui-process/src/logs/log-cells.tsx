/*
 * Draws the date, user and host cells of a log row. Each cell takes the whole log, derives a title
 * and an optional detail from it, and hands both to a shared two-line layout. The user cell also
 * looks up the actor, the device and the avatar in the store, and has a separate form for a log
 * without a known account.
 */
import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { HistoryFields } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  deviceNameSelector,
  isUserAuthorizedSelector,
  userByUserIdSelector,
  userIdSelector,
} from "#shared/state/user.ts";
import { getLettersForAvatar } from "../kit/avatars/get-letters-for-avatar.ts";
import { getUserColor } from "../kit/avatars/get-user-color.ts";
import { PresenceEffectIcon } from "../kit/avatars/presence-effect-icon.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { VellmarEntityIcon } from "../kit/icons/vellmar-entity-icon.tsx";
import { Tooltip } from "../kit/popups/tooltip.tsx";
import { ellipsis } from "../kit/shared-rules.ts";
import { formatSessionDate, formatSessionSpan } from "./format-session-time.ts";
import { NoAccountIcon } from "./log-icons.tsx";
import { logDeviceSelector } from "./logs-selectors.ts";

interface CellProps {
  log: HistoryFields;
}

const useStyles = defineStyles()({
  cell: { display: "flex", alignItems: "center", gap: 10, minWidth: 0, padding: "0 0 0 15px" },
  lines: { minWidth: 0, "& > *": ellipsis },
  title: { fontSize: 14, lineHeight: "20px" },
  detail: { color: "var(--text-secondary)", fontSize: 12, lineHeight: "16px" },
  nobody: { color: "var(--text-secondary)", "& > span": { display: "flex" } },
});

/**
 * A detail that is false, undefined or empty leaves out the second line. The data-lines attribute
 * is not for styling: LogActorCell searches for it to tell a click on the text from one beside it.
 */
function Lines({ title, detail }: { title: ReactNode; detail?: string | false }) {
  const { classes } = useStyles();
  return (
    <div data-lines className={classes.lines}>
      <div className={classes.title}>{title}</div>
      {detail && (
        <div className={classes.detail} title={detail}>
          {detail}
        </div>
      )}
    </div>
  );
}

/**
 * A log whose disconnectedAt is null has no end to show, so it gets the date alone.
 */
export function LogDateCell({ log: { connected_at, disconnectedAt } }: CellProps) {
  // A missing start counts as 0 and is shown as the first of January 1970, or as the day before in
  // time zones west of UTC.
  const start = connected_at ?? 0;
  return (
    <td className={useStyles().classes.cell}>
      <Lines
        title={formatSessionDate(start)}
        detail={disconnectedAt !== null && formatSessionSpan(start, disconnectedAt)}
      />
    </td>
  );
}

export function LogActorCell({ log }: CellProps) {
  const { classes } = useStyles();
  // A log without an actorId is taken to be the current user's own. While nobody is signed in, no
  // user is looked up and the cell takes the form for no account.
  const actor = useSelector((state: RootState) =>
    isUserAuthorizedSelector(state)
      ? userByUserIdSelector(state, log.actorId ?? userIdSelector(state))
      : undefined,
  );
  const device = useSelector((state: RootState) => logDeviceSelector(state, log));
  const ownDeviceName = useSelector(deviceNameSelector);
  const avatars = useSelector(avatarsSelector);
  // The device name is chosen in this order: the name of the device found for the log; nothing, if
  // the log refers to a device but no name was found; the own device name, if there is an actor;
  // and last the host name.
  const { hostName } = getEnvironment();
  // Only an entry that no account has yet was surely made on this computer.
  const deviceName = device?.name || (log.device ? undefined : (actor && ownDeviceName) || hostName);
  if (!actor) {
    return (
      <td className={classes.cell}>
        <PresenceEffectIcon
          className={classes.nobody}
          color="var(--border-light)"
          letter={<NoAccountIcon />}
        />
        <Lines title="No account" detail={deviceName} />
      </td>
    );
  }
  const { user_id, email, full_name } = actor;
  // An empty full name also falls back to the email, whose tooltip shows it whole where the column
  // cuts it short.
  const title = full_name || (
    <Tooltip title={email} placement="top">
      <span>{email}</span>
    </Tooltip>
  );
  // Missing parts are dropped first, so the separator stands only between two values. With neither
  // part the result is empty, and no detail is drawn.
  const place = [device?.ip_address, deviceName].filter(Boolean).join("・");
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps a click beside the text from opening the log
    <td
      className={classes.cell}
      onClick={(event) => (event.target as Element).closest("[data-lines]") || event.stopPropagation()}
    >
      <PresenceEffectIcon
        color={getUserColor(email, user_id)}
        letter={getLettersForAvatar({ email })}
        avatar={getAvatar(avatars, user_id)}
      />
      <Lines title={title} detail={place} />
    </td>
  );
}

/**
 * Only logs with one of these protocols show the description of their host. The type admits null
 * so that a log's protocol can be looked up without a check of its own.
 */
const describedProtocols: (string | null)[] = ["ssh", "mosh", "telnet"];

export function LogHostCell({ log: { host, protocol, label } }: CellProps) {
  // For a local or serial session the protocol names the icon, whatever system the host has.
  // Otherwise it is the host's os_name, with an empty one turned into undefined.
  const icon = protocol === "local" || protocol === "serial" ? protocol : host?.os_name || undefined;
  return (
    <td className={useStyles().classes.cell}>
      {host && <VellmarEntityIcon icon={icon} />}
      <Lines
        title={<span title={label}>{label}</span>}
        detail={host !== null && describedProtocols.includes(protocol) && new Host(host).description}
      />
    </td>
  );
}
