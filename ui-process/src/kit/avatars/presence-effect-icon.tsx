import { defineStyles } from "../define-styles.ts";

export type PresenceIconSize = "fontAdaptive" | "extraSmall" | "small" | "medium" | "large" | "extraLarge";

export interface PresenceEffectIconProps {
  className?: string;
  color?: string;
  /** Shown in capitals where there is no picture. */
  letter?: string;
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
    "& + &": { marginLeft: -5 },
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
  isActive = false,
  avatar,
  size = "large",
}: PresenceEffectIconProps) {
  const { classes, cx } = useStyles();
  return (
    <span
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
