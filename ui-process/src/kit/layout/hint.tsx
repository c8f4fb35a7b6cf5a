/*
 * Shows short messages in forms: a coloured box with an icon, a text and an optional close button,
 * and a one-line error that slides open. The colour is chosen in one set of styles and the layout
 * in another. The two meet in a CSS variable, which the colour rule sets on the box and the icon
 * reads. Neither component keeps any state, so the parent decides when a message appears and goes.
 */
import LibraryCollapse from "@mui/material/Collapse";
import { createElement, type ReactNode } from "react";
import { Button } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import type { Icon } from "../icons/create-icon.tsx";
import { CloseIcon, kitIcons, WarningDotIcon } from "../icons/interface-icons.tsx";
import { Typography } from "../text/typography.tsx";

/**
 * The variable is inherited by everything inside the box, which lets the icon have a different
 * colour from the background without a class of its own.
 */
const colorRule = (background: string, icon: string) => ({
  background: `var(${background})`,
  "--hint-icon-color": `var(${icon})`,
});

const useColors = defineStyles()({
  error: colorRule("--universal-danger-light", "--universal-danger"),
  warning: colorRule("--universal-warning-light", "--universal-warning"),
  success: colorRule("--universal-positive-light", "--universal-positive"),
  general: colorRule("--surface-hover-basic", "--text-secondary"),
  promo: colorRule("--universal-informative-light", "--universal-informative"),
});

/**
 * The type argument "close" makes that class available inside the rules, so that hovering over the
 * box can reveal its button. The button is hidden by opacity and stays reachable with the
 * keyboard; focus-visible then shows it.
 */
const useStyles = defineStyles<void, "close">()((_theme, _parameters, classes) => ({
  hint: {
    display: "flex",
    alignItems: "flex-start",
    justifyContent: "space-between",
    gap: 10,
    width: "100%",
    borderRadius: "var(--corner-radius-large)",
    [`&:hover .${classes.close}`]: { opacity: 1 },
  },
  small: { padding: 10 },
  medium: { padding: 15 },
  large: { padding: 20 },
  icon: {
    flexShrink: 0,
    width: 16,
    paddingTop: 2,
    "& > svg": { display: "block", width: 16, height: 16, color: "var(--hint-icon-color)" },
  },
  text: { flex: 1, minWidth: 0, overflowWrap: "anywhere" },
  end: { flexShrink: 0, width: 20 },
  close: { opacity: 0, transition: "opacity 0.1s ease", "&:focus-visible": { opacity: 1 } },
  closeIcon: { width: 10, height: 10, color: "var(--text-primary)" },
  warning: { display: "flex", alignItems: "flex-start", gap: 6, padding: "5px 0" },
  warningIcon: { flexShrink: 0, width: 12, minWidth: 12, height: 12, marginTop: 3 },
}));

interface HintProps {
  /**
   * Must match the keys of useColors, as the value is used directly to pick the class.
   */
  color: "error" | "warning" | "success" | "general" | "promo";
  size: "small" | "medium" | "large";
  /** A component, or the name of one of the kit's icons. */
  icon: Icon | string;
  title?: string;
  body?: ReactNode;
  /**
   * Without it there is no close button. Calling it does not hide the hint; the parent has to stop
   * rendering it.
   */
  onClose?: () => void;
}

/** A tip or a suggestion inside a form. */
export function Hint({ color, size, icon, title, body, onClose }: HintProps) {
  const { classes, cx } = useStyles();
  const { classes: colors } = useColors();
  // A name that is not in kitIcons gives undefined. The icon's place is then kept empty, 16 pixels
  // wide, so the text does not move.
  const drawing = typeof icon === "string" ? kitIcons[icon] : icon;
  return (
    <div className={cx(classes.hint, colors[color], classes[size])}>
      <span className={classes.icon}>{drawing && createElement(drawing)}</span>
      <div className={classes.text}>
        {title && (
          <Typography bold color="primary">
            {title}
          </Typography>
        )}
        {body && <Typography color="primary">{body}</Typography>}
      </div>
      {onClose && (
        <span className={classes.end}>
          <Button
            size="tiny"
            variant="ghost"
            iconOnly
            aria-label="Close"
            className={classes.close}
            onClick={onClose}
          >
            <CloseIcon className={classes.closeIcon} />
          </Button>
        </span>
      )}
    </div>
  );
}

/**
 * The content stays mounted while collapsed, so the message should be kept until the collapse has
 * ended; if it is cleared together with enter, the text vanishes while the line is still closing.
 */
interface ErrorWarningProps {
  errorMessage: ReactNode;
  /** Whether the error is shown. */
  enter: boolean;
  /**
   * Otherwise the line is only as wide as its content.
   */
  fullWidth?: boolean;
  className?: string;
}

/** An error in one line, which slides open. */
export function ErrorWarning({ errorMessage, enter, fullWidth, className }: ErrorWarningProps) {
  const { classes } = useStyles();
  return (
    <LibraryCollapse in={enter} className={className} style={{ width: fullWidth ? "100%" : "fit-content" }}>
      <div className={classes.warning} role="alert">
        <WarningDotIcon className={classes.warningIcon} />
        <Typography variant="body2" color="main">
          {errorMessage}
        </Typography>
      </div>
    </LibraryCollapse>
  );
}
