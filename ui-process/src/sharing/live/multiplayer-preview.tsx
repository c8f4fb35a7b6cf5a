/*
 * Shows a button with the people behind a host's live terminals, and opens the list of those
 * terminals below it. The previews for the host come from the store, and without any the component
 * renders nothing. A click stores the button element, which serves both as the anchor of the
 * popover and as the sign that it is open.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { type SyntheticEvent, useState } from "react";
import { shallowEqual, useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { avatarsSelector } from "#shared/state/avatars.ts";
import { getPreviewsByHostId } from "#shared/state/multiplayer-selectors.ts";
import { teamPresenceEffectSelector } from "#shared/state/presence.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { DownArrowIcon, defineStyles } from "../../kit/index.ts";
import { focusRing } from "../../kit/shared-rules.ts";
import { PresenceEffectPreview } from "../../presence/presence-effect-preview.tsx";
import { JoinSharedSessionPopover } from "./join-shared-session-popover.tsx";

const useStyles = defineStyles()({
  button: {
    gap: 6,
    height: 30,
    padding: "0 8px 0 5px",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-secondary)",
    fontFamily: "inherit",
    fontSize: 10,
    fontWeight: 700,
    textTransform: "uppercase",
    "&:hover": { color: "var(--text-primary)" },
    "&:focus-visible": focusRing,
    "& > svg": { transition: "rotate 0.15s" },
    "&[aria-expanded=true] > svg": { rotate: "180deg" },
  },
});

/** Events on the button and in its menu would otherwise select, drag or connect the card around them. */
const stopHere = (event: SyntheticEvent) => event.stopPropagation();
/**
 * These handlers sit on the wrapping span, so the button and the menu entries handle an event
 * first, and it stops there on its way up. React bubbles events along the component tree, which
 * covers the popover as a child of the span.
 */
const staysOffCard = {
  onClick: stopHere,
  onDoubleClick: stopHere,
  onKeyDown: stopHere,
  onMouseDown: stopHere,
  onPointerDown: stopHere,
};

/** The "Live" button of a host's card, which lists the team's terminals on that host. */
export function MultiplayerPreview({ hostId }: { hostId: number }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // The shallow comparison avoids a render when the selector returns a new array with the same
  // previews in it.
  const previews = useSelector((state: RootState) => getPreviewsByHostId(state, hostId), shallowEqual);
  const team = useSelector(teamPresenceEffectSelector);
  // Avatars are keyed separately from presence, so both are handed on to the icons.
  const avatars = useSelector(avatarsSelector);
  const [anchor, setAnchor] = useState<HTMLElement>();
  // Stands below the hooks, because their order must not depend on whether there are previews.
  if (previews.length === 0) return null;

  // The team is filtered by the previews' user ids, so someone with two terminals on this host
  // still appears once.
  return (
    <span style={{ display: "contents" }} {...staysOffCard}>
      <ButtonBase
        disableRipple
        aria-label="Live"
        aria-haspopup="menu"
        aria-expanded={anchor !== undefined}
        className={classes.button}
        onClick={({ currentTarget }) => {
          setAnchor(currentTarget);
          const { length } = previews;
          dispatch(
            analytics("collaborationContextMenuOpened", {
              numberOfConnectedUsers: length,
              numberOfConnections: length,
            }),
          );
        }}
      >
        <PresenceEffectPreview
          team={team.filter(({ id }) => previews.some(({ userId }) => userId === id))}
          avatars={avatars}
          visibleTeamSizeLimit={2}
          size="small"
          alwaysInactive
        />
        Live
        <DownArrowIcon width={8} height={8} />
      </ButtonBase>
      {anchor && (
        <JoinSharedSessionPopover previews={previews} anchor={anchor} onClose={() => setAnchor(undefined)} />
      )}
    </span>
  );
}
