/*
 * Draws the toggle button that shows whether a log has a bookmark, as a filled or an outlined
 * icon. It keeps no state: the owner passes in whether the mark is set and decides what a click
 * does. A disabled mark keeps its place and its icon but no longer calls the owner.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { defineStyles } from "../../kit/define-styles.ts";
import { focusRing } from "../../kit/shared-rules.ts";
import { FilledBookmarkIcon, OutlinedBookmarkIcon } from "../log-icons.tsx";

interface BookmarkMarkProps {
  isSet: boolean;
  disabled: boolean;
  onClick(): void;
}

const useStyles = defineStyles()({
  mark: {
    flexShrink: 0,
    width: 26,
    height: 26,
    borderRadius: "var(--corner-radius-small-medium)",
    color: "var(--text-secondary)",
    cursor: "default",
    "&:hover": { background: "var(--list-hover)", color: "var(--text-primary)" },
    "&:focus-visible": focusRing,
  },
  set: {
    background: "var(--button-accent)",
    color: "var(--white)",
    "&:hover": {
      background: "color-mix(in srgb, var(--button-accent) 50%, transparent)",
      color: "var(--white)",
    },
  },
  disabled: { "&, &:hover": { background: "none", color: "var(--text-disabled)" } },
});

export function BookmarkMark({ isSet, disabled, onClick }: BookmarkMarkProps) {
  const { classes, cx } = useStyles();
  return (
    <ButtonBase
      aria-label="Bookmark"
      aria-pressed={isSet}
      // A button that is really disabled would let the click through to the cell.
      aria-disabled={disabled || undefined}
      disableRipple
      className={cx(classes.mark, isSet && classes.set, disabled && classes.disabled)}
      onClick={(event) => {
        // Comes before the check, so that a click on a disabled mark ends here as well.
        event.stopPropagation();
        // aria-disabled only describes the button and blocks nothing, so a locked mark has to be
        // refused here.
        if (!disabled) onClick();
      }}
    >
      {isSet ? <FilledBookmarkIcon /> : <OutlinedBookmarkIcon />}
    </ButtonBase>
  );
}
