/*
 * Draws one user as a row of picture, text and an optional end part, without any state. The user's
 * own picture comes before the caller's, and a letter and a colour derived from the user's data
 * are passed along in either case. The first line is the full name or, without one, the email; the
 * second line appears only with a full name, so the email is not shown twice.
 */
import type { ComponentPropsWithoutRef, ElementType, ReactNode } from "react";
import { getLettersForAvatar } from "../avatars/get-letters-for-avatar.ts";
import { getUserColor } from "../avatars/get-user-color.ts";
import { PresenceEffectIcon, type PresenceIconSize } from "../avatars/presence-effect-icon.tsx";
import { defineStyles } from "../define-styles.ts";
import { Tooltip } from "../popups/tooltip.tsx";
import { ellipsis } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";

interface UserListItemProps extends ComponentPropsWithoutRef<"li"> {
  /**
   * Takes the place of the outer `li`, for instance outside a list. It receives the remaining row
   * props and the class name, so it has to accept both.
   */
  component?: ElementType;
  user: { avatar?: string; full_name?: string; email?: string; user_id?: number };
  /** For users without a picture of their own. */
  avatar?: string;
  /**
   * Works by style alone: the row ignores the pointer, while its look and keyboard focus stay as
   * they are.
   */
  disabled?: boolean;
  titleClassName?: string;
  subTitleClassName?: string;
  endAdornmentClassName?: string;
  nameTooltip?: string;
  /** Shown right after the name. */
  inlineIcons?: ReactNode;
  endAdornment?: ReactNode;
  iconSize?: PresenceIconSize;
  /**
   * Leaves out the email even when there is a full name.
   */
  singleLine?: boolean;
}

/**
 * The ellipsis belongs to the name and not to the whole title line, so a long name is cut without
 * cutting the inline icons after it. Both lines share one maximum width.
 */
const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    minHeight: 60,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    "&:hover": { background: "var(--surface-hover-basic)" },
  },
  disabled: { pointerEvents: "none" },
  text: { flex: 1, minWidth: 0 },
  title: { display: "flex", alignItems: "center", gap: 5, maxWidth: 560 },
  subtitle: { maxWidth: 560 },
  name: ellipsis,
  end: { flexShrink: 0 },
});

/** One person: with the address below the name, or in its place. */
export function UserListItem({
  component: Row = "li",
  user,
  avatar,
  disabled = false,
  className,
  titleClassName,
  subTitleClassName,
  endAdornmentClassName,
  nameTooltip,
  inlineIcons,
  endAdornment,
  iconSize = "extraLarge",
  singleLine = false,
  ...rowProps
}: UserListItemProps) {
  const { classes, cx } = useStyles();
  // Missing fields become empty strings and 0, so the helpers for the letter and the colour get
  // defined arguments.
  const { full_name: fullName = "", email = "", user_id: userId = 0 } = user;
  return (
    <Row {...rowProps} className={cx(classes.row, disabled && classes.disabled, className)}>
      <PresenceEffectIcon
        avatar={user.avatar || avatar}
        letter={getLettersForAvatar({ email, fullName })}
        color={getUserColor(email, userId)}
        size={iconSize}
      />
      <div className={classes.text}>
        <Typography component="div" className={cx(classes.title, titleClassName)}>
          <Tooltip title={nameTooltip} placement="top" describeChild>
            <span className={classes.name}>{fullName || email}</span>
          </Tooltip>
          {inlineIcons}
        </Typography>
        {fullName && !singleLine && (
          <Typography
            variant="body2"
            color="secondary"
            ellipsis
            className={cx(classes.subtitle, subTitleClassName)}
          >
            {email}
          </Typography>
        )}
      </div>
      {endAdornment && <div className={cx(classes.end, endAdornmentClassName)}>{endAdornment}</div>}
    </Row>
  );
}
