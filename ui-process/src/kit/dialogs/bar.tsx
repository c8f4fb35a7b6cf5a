/*
 * Lays out a row with an optional icon button at the start, a title and subtitle that take the
 * remaining width, and an optional close or text button at the end. The two adornment strings
 * decide which controls appear, and clicks go straight to the caller's handlers, as the row keeps
 * no state.
 */
import type { ReactNode } from "react";
import { Button, type ButtonProps } from "../buttons/button.tsx";
import { CloseButton } from "../buttons/close-button.tsx";
import { IconButton } from "../buttons/icon-button.tsx";
import { defineStyles } from "../define-styles.ts";
import { BackArrowIcon, CloseIcon } from "../icons/interface-icons.tsx";
import { ellipsis } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";

/**
 * Each value is also the name of a rule in `useStyles`, looked up as `classes[color]`, so a new
 * colour needs a rule of the same name.
 */
export type BarColor = "primary" | "error" | "regular";

interface BarProps {
  title?: ReactNode;
  subtitle?: ReactNode;
  color?: BarColor;
  /** "close", or anything else for an arrow that leads back. */
  startAdornment?: string;
  /** "close", or the label of a button. */
  endAdornment?: string;
  onStartAdornmentClick?: () => void;
  onEndAdornmentClick?: () => void;
  /**
   * Reaches only a text button, not the close button. It can replace `size` and `color`, but an
   * `onClick` in it is overridden by `onEndAdornmentClick`, even if that is undefined.
   */
  buttonProps?: ButtonProps;
  verticalAlign?: "center" | "top";
  className?: string;
}

const useStyles = defineStyles()({
  bar: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 10,
    minHeight: 56,
    padding: "10px 15px 10px 30px",
    color: "var(--text-primary)",
  },
  withStart: { paddingLeft: 15 },
  primary: { background: "var(--surface-high)" },
  error: { background: "var(--universal-danger)", color: "var(--white)" },
  regular: {},
  top: { alignItems: "flex-start" },
  text: { flex: 1, minWidth: 0 },
  title: { fontSize: 16, ...ellipsis },
  subtitle: { opacity: 0.7, ...ellipsis },
});

/** The title row of a dialog or a form. */
export function Bar({
  title,
  subtitle,
  color = "regular",
  startAdornment,
  endAdornment,
  onStartAdornmentClick,
  onEndAdornmentClick,
  buttonProps,
  verticalAlign = "center",
  className,
}: BarProps) {
  // The order of the names given to `cx` matters, because the last one to set a property wins:
  // `withStart` lowers the left padding of `bar` from 30 to 15 pixels, and `error` replaces its
  // text colour.
  const { classes, cx } = useStyles();
  return (
    <div
      className={cx(
        classes.bar,
        Boolean(startAdornment) && classes.withStart,
        classes[color],
        verticalAlign === "top" && classes.top,
        color === "primary" && "vellmar-dark-theme",
        className,
      )}
    >
      {startAdornment && (
        <IconButton
          size="medium"
          aria-label={startAdornment === "close" ? "Close" : "Back"}
          onClick={onStartAdornmentClick}
        >
          {startAdornment === "close" ? <CloseIcon /> : <BackArrowIcon />}
        </IconButton>
      )}
      <div className={classes.text}>
        <Typography bold className={classes.title}>
          {title}
        </Typography>
        {subtitle && (
          <Typography variant="body2" className={classes.subtitle}>
            {subtitle}
          </Typography>
        )}
      </div>
      {endAdornment === "close" && (
        <CloseButton color={color === "regular" ? "regular" : "white"} onClick={onEndAdornmentClick} />
      )}
      {endAdornment && endAdornment !== "close" && (
        <Button size="small" color="accent" {...buttonProps} onClick={onEndAdornmentClick}>
          {endAdornment}
        </Button>
      )}
    </div>
  );
}
