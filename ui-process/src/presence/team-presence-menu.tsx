import { useSelector } from "react-redux";
import { type Avatar, avatarsSelector } from "#shared/state/avatars.ts";
import { type PresenceEntry, teamPresenceEffectSelector } from "#shared/state/presence.ts";
import { defineStyles, Menu, type PresenceIconSize } from "../kit/index.ts";
import { focusRing } from "../kit/shared-rules.ts";
import { PresenceEffectPreview } from "./presence-effect-preview.tsx";
import { TeamPresenceList } from "./team-presence-list.tsx";

interface TeamPresenceMenuProps {
  team: readonly PresenceEntry[];
  avatars: readonly Avatar[];
  size?: PresenceIconSize;
  /** There is little room on the left: the menu opens to the right. */
  endPosition?: boolean;
  visibleTeamSizeLimit?: number;
}

const useStyles = defineStyles()({
  toggler: {
    display: "flex",
    flexShrink: 0,
    marginLeft: 5,
    padding: 0,
    border: "none",
    borderRadius: "var(--corner-radius-medium)",
    background: "none",
    font: "inherit",
    "&:focus-visible": focusRing,
    // A gap in the colour of the bar keeps tiles of one colour apart.
    "& [data-person-tile]": { boxShadow: "0 0 0 2px var(--surface-high)" },
  },
  menu: { minWidth: 300, maxWidth: 378, marginTop: 10 },
  toTheRight: { marginLeft: -20 },
});

const fromBottomCentre = { anchorOrigin: { vertical: "bottom", horizontal: "center" } } as const;

/** The avatars of a team, which open the list of its members. */
function TeamPresenceMenu({ endPosition, ...previewProps }: TeamPresenceMenuProps) {
  const { classes, cx } = useStyles();
  return (
    <Menu
      position={endPosition ? "left" : "right"}
      {...(endPosition && fromBottomCentre)}
      className={cx(classes.menu, endPosition && classes.toTheRight)}
      toggler={
        <button type="button" aria-label="Team" className={classes.toggler}>
          <PresenceEffectPreview {...previewProps} mayIncludePlusIcon />
        </button>
      }
    >
      {({ closeMenu }) => (
        <TeamPresenceList list={previewProps.team} avatars={previewProps.avatars} closeMenu={closeMenu} />
      )}
    </Menu>
  );
}

/** The user's own team, for the header of the Hosts screen. */
export function HostsTeamPresence({ endPosition }: Pick<TeamPresenceMenuProps, "endPosition">) {
  const team = useSelector(teamPresenceEffectSelector);
  const avatars = useSelector(avatarsSelector);
  return <TeamPresenceMenu team={team} avatars={avatars} endPosition={endPosition} />;
}
