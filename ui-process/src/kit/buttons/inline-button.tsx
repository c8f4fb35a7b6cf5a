/*
 * Draws a native button that takes its font and, unless told otherwise, its colour from the text
 * around it. Colour travels through two CSS variables, one for rest and one for hover: a named
 * scheme sets them by class, any other colour by inline style. During progress the text fades out
 * but keeps its space, and a spinner is laid over it.
 */
import Fade from "@mui/material/Fade";
import type { ComponentPropsWithRef } from "react";
import { defineStyles } from "../define-styles.ts";
import { CircularProgress } from "../layout/circular-progress.tsx";
import { inDark, noDrag } from "../shared-rules.ts";

/**
 * The names that have a class of their own below. Any other string is passed on as a CSS colour.
 */
const schemes = ["regular", "destructive", "accent", "white"] as const;

/** A named colour, or any other that CSS knows. */
type InlineButtonColor = (typeof schemes)[number] | (string & {});

export interface InlineButtonProps extends Omit<ComponentPropsWithRef<"button">, "color"> {
  color?: InlineButtonColor;
  /**
   * Used only with a custom `color`; the named schemes bring their own hover colour.
   */
  hoverColor?: string;
  underline?: boolean;
  progress?: boolean;
  /**
   * Where the spinner sits across the width of the text.
   */
  progressLoaderAlign?: "left" | "center" | "right";
}

/**
 * No colour at all is not custom either: no variable is set, and the text inherits.
 */
const isCustomInlineButtonColor = (color: InlineButtonColor | undefined) =>
  Boolean(color) && !schemes.includes(color as "regular");

const alignToJustifyContent = { left: "flex-start", center: "center", right: "flex-end" };

/**
 * Fills the two variables that `base` reads, each of which falls back to `inherit` there.
 */
const colors = (normal: string, hover: string) => ({
  "--inlineButtonColor": normal,
  "--inlineButtonColorHover": hover,
});

/**
 * `highlight` is named in the type argument because the focus rule in `base` has to select it.
 */
const useStyles = defineStyles<void, "highlight">()((_theme, _parameters, classes) => ({
  base: {
    position: "relative",
    display: "inline",
    padding: 0,
    border: "none",
    background: "none",
    color: "var(--inlineButtonColor, inherit)",
    cursor: "pointer",
    font: "inherit",
    letterSpacing: "inherit",
    verticalAlign: "inherit",
    ...noDrag,
    "&:hover, &:active": { color: "var(--inlineButtonColorHover, inherit)" },
    [`&:focus-visible:not([data-disabled]) .${classes.highlight}`]: { opacity: 0.2 },
  },
  underline: { textDecoration: "underline" },
  regular: {
    ...colors("var(--dark-grey-5)", "var(--dark-grey-7)"),
    [inDark]: colors("var(--light-grey-3)", "var(--light-grey-5)"),
    ".vellmar-vibrancy-theme &": { "--inlineButtonColorHover": "var(--dark-grey-1-a40)" },
    ".vellmar-vibrancy-theme.vellmar-dark-theme &, .vellmar-vibrancy-theme .vellmar-dark-theme &, .vellmar-dark-theme .vellmar-vibrancy-theme &":
      { "--inlineButtonColorHover": "var(--dark-grey-7-a50)" },
  },
  destructive: colors("var(--button-destructive)", "var(--red-light)"),
  accent: colors("var(--button-accent)", "var(--text-accent-hover)"),
  white: colors("var(--white)", "var(--light-grey-6)"),
  disabled: { cursor: "default" },
  disabledColor: {
    ...colors("var(--light-grey-3)", "var(--light-grey-3)"),
    [inDark]: colors("var(--dark-grey-6)", "var(--dark-grey-6)"),
  },
  highlight: {
    position: "absolute",
    inset: "0 -3px",
    borderRadius: "var(--corner-radius-small-increased)",
    background: "currentColor",
    opacity: 0,
    pointerEvents: "none",
    transition: "opacity 0.3s",
  },
  loader: {
    position: "absolute",
    inset: 0,
    display: "flex",
    alignItems: "center",
    padding: "0 5px",
    color: "var(--dark-grey-5)",
    [inDark]: { color: "var(--light-grey-3)" },
  },
}));

/** A button that reads like a word of the text around it. */
export function InlineButton({
  color,
  hoverColor,
  underline,
  progress = false,
  progressLoaderAlign = "center",
  disabled = false,
  className,
  style,
  children,
  ...buttonProps
}: InlineButtonProps) {
  const { classes, cx } = useStyles();
  const isCustom = isCustomInlineButtonColor(color);
  // Dropped while disabled, since inline variables would beat the `disabledColor` class. With
  // `color` "tomato" and no `hoverColor`, both variables become tomato.
  const customColors = isCustom && !disabled ? colors(color!, hoverColor ?? color!) : undefined;
  // Progress disables the element but does not count as `disabled` for styling, so a busy button
  // keeps its colours. A disabled one without a `color` goes on inheriting. The two fades are
  // timed in opposite ways: when progress starts, text and spinner cross over in 200 ms, and when
  // it ends, the text is back at once and the spinner is removed.
  return (
    <button
      type="button"
      {...buttonProps}
      disabled={disabled || progress}
      data-disabled={disabled || undefined}
      aria-busy={progress || undefined}
      style={{ ...customColors, ...style }}
      className={cx(
        classes.base,
        underline && classes.underline,
        color && !isCustom && classes[color as "regular"],
        disabled && classes.disabled,
        disabled && color && classes.disabledColor,
        className,
      )}
    >
      <span className={classes.highlight} />
      <Fade in={!progress} appear={false} timeout={{ enter: 0, exit: 200 }}>
        <span>{children}</span>
      </Fade>
      <Fade in={progress} timeout={{ enter: 200, exit: 0 }} mountOnEnter unmountOnExit>
        <span
          className={classes.loader}
          style={{ justifyContent: alignToJustifyContent[progressLoaderAlign] }}
        >
          <CircularProgress size="0.8em" thickness={5} />
        </span>
      </Fade>
    </button>
  );
}
