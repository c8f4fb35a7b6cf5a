import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { PlusIcon } from "../icons/interface-icons.tsx";
import { getLettersForAvatar } from "./get-letters-for-avatar.ts";

/** How many people a row of tiles shows before it only counts them. */
export const VISIBLE_TEAM_SIZE_LIMIT = 3;

export type PresenceIconSize = "fontAdaptive" | "extraSmall" | "small" | "medium" | "large" | "extraLarge";

interface PresenceEffectIconProps {
  className?: string;
  color?: string;
  /** Shown in capitals where there is no picture. */
  letter?: ReactNode;
  title?: string;
  isActive?: boolean;
  avatar?: string;
  size?: PresenceIconSize;
}

const tile = (side: number | string, fontSize: number | string) => ({
  width: side,
  height: side,
  // The letters must not change what "em" means for the tile itself.
  "& > span": { fontSize },
});

const useStyles = defineStyles()({
  tile: {
    position: "relative",
    display: "inline-flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    overflow: "hidden",
    borderRadius: "30%",
    background: "var(--background-entity)",
    color: "var(--white)",
    fontWeight: 500,
    lineHeight: 1,
    textTransform: "uppercase",
    // In a row each tile lies a little over the one before it.
    "[data-person-tile] + &": { marginLeft: -5 },
  },
  picture: { position: "absolute", inset: 0, width: "100%", height: "100%", objectFit: "cover" },
  active: {
    "&::after": {
      content: '""',
      position: "absolute",
      inset: 0,
      border: "2.5px solid var(--button-accent)",
      borderRadius: "inherit",
    },
  },
  activeSmall: { "&::after": { borderWidth: 1.7 } },
  action: {
    minWidth: 30,
    height: 30,
    gap: 2,
    padding: "0 5px",
    borderRadius: 9,
    background: "var(--border-strong)",
    color: "var(--text-primary)",
    fontSize: 12,
    fontWeight: 700,
  },
  fontAdaptive: tile("1.7em", "0.6em"),
  extraSmall: tile(16, 8),
  small: tile(20, 8),
  medium: tile(24, 10),
  large: tile(30, 12),
  extraLarge: { ...tile(40, 16), fontWeight: 700 },
});

/** A person, as a picture or as letters on the person's colour. */
export function PresenceEffectIcon({
  className,
  color,
  letter = "",
  title,
  isActive = false,
  avatar,
  size = "large",
}: PresenceEffectIconProps) {
  const { classes, cx } = useStyles();
  return (
    <span
      data-person-tile
      title={title}
      className={cx(
        classes.tile,
        classes[size],
        isActive && classes.active,
        isActive && size === "small" && classes.activeSmall,
        className,
      )}
      style={{ background: avatar ? undefined : color }}
    >
      {avatar ? <img src={avatar} alt="" className={classes.picture} /> : <span>{letter}</span>}
    </span>
  );
}

interface PresenceEffectIconWithEmailProps extends Omit<PresenceEffectIconProps, "letter" | "title"> {
  email: string;
  fullName?: string;
}

/** A person whose letters come from their name or address, both of which the tooltip shows. */
export function PresenceEffectIconWithEmail({
  email,
  fullName,
  ...tileProps
}: PresenceEffectIconWithEmailProps) {
  return (
    <PresenceEffectIcon
      {...tileProps}
      letter={getLettersForAvatar({ email, fullName })}
      title={fullName ? `${fullName} (${email})` : email}
    />
  );
}

interface PresenceEffectIconActionProps {
  className?: string;
  teamMembersCount?: number;
  isPlusIcon?: boolean;
}

/** Ends a row of people: how many there are, or a plus that invites more. */
export function PresenceEffectIconAction({
  className,
  teamMembersCount,
  isPlusIcon,
}: PresenceEffectIconActionProps) {
  const { classes, cx } = useStyles();
  if (!teamMembersCount && !isPlusIcon) return null;
  return (
    <span data-person-tile className={cx(classes.tile, classes.action, className)}>
      {teamMembersCount || null}
      {isPlusIcon && <PlusIcon width={12} height={12} />}
    </span>
  );
}
