import { mdiAccountPlusOutline } from "@mdi/js";
import { useSelector } from "react-redux";
import type { Avatar } from "#shared/state/avatars.ts";
import { isMember, type PresenceEntry } from "#shared/state/presence.ts";
import { isTeamMemberSelector, isTeamSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import {
  createPathIcon,
  defineStyles,
  ExternalLinkIcon,
  MenuItem,
  MenuSeparator,
  PresenceEffectIconWithEmail,
  type TerminalColors,
  themeColors,
  useThemeColors,
} from "../kit/index.ts";
import { redirectToManageTeam } from "../vaults/index.ts";
import { useFullTextPopover } from "./full-text-popover.tsx";
import { getIconProps } from "./get-icon-props.ts";
import { ownPresenceSelector } from "./own-presence.ts";

interface TeamPresenceListProps {
  list: readonly PresenceEntry[];
  avatars: readonly Avatar[];
  closeMenu?(): void;
  /** Draws the list in the colours of a terminal. */
  colorScheme?: TerminalColors;
  /** Lists the people in a shared terminal: without the invite row, and with the user's own row marked. */
  fromCollaboration?: boolean;
  disableScrolling?: boolean;
}

const InviteIcon = createPathIcon("InviteIcon", mdiAccountPlusOutline);

const useStyles = defineStyles()({
  list: { minWidth: 243, maxWidth: 368, fontSize: 14, lineHeight: "21px" },
  scrolling: { maxHeight: 500, overflowY: "auto", "@media (max-height: 640px)": { maxHeight: 300 } },
  terminal: { color: themeColors.foregroundColor },
  row: { display: "flex", alignItems: "center", gap: 10, height: 40, padding: "0 10px" },
  name: { maxWidth: 300, overflow: "hidden", textOverflow: "ellipsis", whiteSpace: "nowrap" },
  secondary: { color: "var(--text-secondary)" },
  title: { padding: "10px 10px 2px", fontSize: 12, fontWeight: 500 },
});

/** The members of the user's team and the people who are invited to it; without a team, the user alone. */
export function TeamPresenceList({
  list,
  avatars,
  closeMenu,
  colorScheme,
  fromCollaboration = false,
  disableScrolling = false,
}: TeamPresenceListProps) {
  const { classes, cx } = useStyles();
  const { terminalColors } = useThemeColors(colorScheme);
  const runner = useWorkflows();
  const isTeam = useSelector(isTeamSelector);
  const isPlainMember = useSelector(isTeamMemberSelector);
  const own = useSelector(ownPresenceSelector);
  const { nameProps, hide, popover } = useFullTextPopover();
  const invites = isTeam ? list.filter((entry) => !isMember(entry)) : [];

  const drawRow = (entry: PresenceEntry) => {
    const name = (isMember(entry) && entry.userFullName) || entry.username;
    return (
      <li key={entry.id} className={classes.row}>
        <PresenceEffectIconWithEmail {...getIconProps(entry, avatars, fromCollaboration)} size="medium" />
        <span
          {...nameProps(isTeam ? entry.username : name)}
          className={cx(classes.name, !isMember(entry) && classes.secondary)}
        >
          {name}
          {isTeam && fromCollaboration && entry.id === own.id && " (me)"}
        </span>
      </li>
    );
  };

  return (
    <div
      className={cx(
        classes.list,
        !disableScrolling && classes.scrolling,
        colorScheme && cx(terminalColors, classes.terminal),
      )}
      onScroll={hide}
    >
      {!fromCollaboration && !isPlainMember && (
        <>
          <MenuItem
            icon={<InviteIcon />}
            endAdornment={<ExternalLinkIcon />}
            onClick={() => {
              closeMenu?.();
              redirectToManageTeam(runner);
            }}
          >
            Invite team members
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      <ul aria-label="Members">{(isTeam ? list.filter(isMember) : [own]).map(drawRow)}</ul>
      {invites.length > 0 && (
        <>
          <div className={cx(classes.title, classes.secondary)}>Pending invites:</div>
          <ul aria-label="Pending invites">{invites.map(drawRow)}</ul>
        </>
      )}
      {popover}
    </div>
  );
}
