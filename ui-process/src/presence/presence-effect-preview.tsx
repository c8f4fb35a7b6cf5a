import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Avatar } from "#shared/state/avatars.ts";
import type { PresenceEntry } from "#shared/state/presence.ts";
import { isTeamOwnerSelector, isTeamSelector } from "#shared/state/user.ts";
import {
  defineStyles,
  PresenceEffectIconAction,
  PresenceEffectIconWithEmail,
  type PresenceIconSize,
  VISIBLE_TEAM_SIZE_LIMIT,
} from "../kit/index.ts";
import { getIconProps } from "./get-icon-props.ts";
import { ownPresenceSelector } from "./own-presence.ts";

interface PresenceEffectPreviewProps {
  team: readonly PresenceEntry[];
  avatars?: readonly Avatar[];
  onOpenList?(): void;
  visibleTeamSizeLimit?: number;
  /** People who are counted, but are not in `team`. */
  additionalCount?: number;
  size?: PresenceIconSize;
  alwaysInactive?: boolean;
  /** Ends the row with the number of people when not all fit, or with a plus for a user who may invite. */
  mayIncludePlusIcon?: boolean;
}

const useStyles = defineStyles()({
  row: {
    display: "inline-flex",
    alignItems: "center",
    isolation: "isolate",
    // Each tile lies over the next one, so that the first person is seen whole.
    ...Object.fromEntries([1, 2, 3].map((place) => [`& > :nth-of-type(${place})`, { zIndex: 4 - place }])),
  },
});

/** The first few teammates as overlapping tiles. It is no button itself: callers put it into one. */
export function PresenceEffectPreview({
  team,
  avatars = [],
  onOpenList,
  visibleTeamSizeLimit = VISIBLE_TEAM_SIZE_LIMIT,
  additionalCount = 0,
  size,
  alwaysInactive = false,
  mayIncludePlusIcon = false,
}: PresenceEffectPreviewProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const isTeam = useSelector(isTeamSelector);
  const isOwner = useSelector(isTeamOwnerSelector);
  const own = useSelector(ownPresenceSelector);
  const shown = isTeam ? team.slice(0, visibleTeamSizeLimit) : [own];
  const total = team.length + additionalCount;
  const doAllFit = !isTeam || total <= visibleTeamSizeLimit;

  const openList = () => {
    dispatch(analytics("presenceIconPressed", { screen: "Who's in Vellmar Screen" }));
    onOpenList?.();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the button around it has both
    <span className={classes.row} onClick={openList}>
      {shown.map((entry) => (
        <PresenceEffectIconWithEmail
          key={entry.id}
          {...getIconProps(entry, avatars, isTeam && alwaysInactive)}
          size={size}
        />
      ))}
      {mayIncludePlusIcon && (
        <PresenceEffectIconAction
          teamMembersCount={doAllFit ? undefined : total}
          isPlusIcon={doAllFit && (isOwner || !isTeam)}
        />
      )}
    </span>
  );
}
