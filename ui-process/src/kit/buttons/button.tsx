/*
 * Builds the standard button on Material UI's ButtonBase and colours it through CSS variables: a
 * colour class sets them, and the base and hover rules read them. `Button` joins the classes for
 * colour, size and variant, then draws either one icon in a square or, through `ButtonContent`, a
 * label with a `SideContent` on each side. Progress disables the button and passes down to
 * whichever part has to make room for the spinner. What is hidden turns transparent and stays in
 * the layout, so the width holds. The hover overlay is a separate layer, the substrate, beneath
 * the content.
 */
import ButtonBase, { type ButtonBaseProps } from "@mui/material/ButtonBase";
import LibraryCircularProgress from "@mui/material/CircularProgress";
import { useForkRef } from "@mui/material/utils";
import { type ReactNode, type Ref, useEffect, useRef } from "react";
import { defineStyles } from "../define-styles.ts";
import { focusRing, noDrag } from "../shared-rules.ts";

export type ButtonSize = "tiny" | "small" | "medium" | "large";
export type ButtonColor = "regular" | "regularLight" | "destructive" | "accent" | "white" | "promo";
export type ButtonVariant = "contained" | "ghost";

/**
 * `color` is left out of the inherited props because here it takes one of the fixed names that
 * pick a class, not a CSS colour.
 */
export interface ButtonProps extends Omit<ButtonBaseProps, "color" | "type"> {
  type?: "button" | "submit" | "reset";
  size?: ButtonSize;
  color?: ButtonColor;
  variant?: ButtonVariant;
  fullWidth?: boolean;
  /** No overlay while hovered or focused. */
  disableHover?: boolean;
  /** Shows a spinner and ignores clicks. */
  progress?: boolean;
  /**
   * The side whose icon the spinner replaces. It has no effect with `iconOnly`, where the spinner
   * covers the whole square.
   */
  progressPosition?: "left" | "right";
  leftIcon?: ReactNode;
  rightIcon?: ReactNode;
  /** No overlay at all, for buttons whose caller draws every state. */
  customTransparency?: boolean;
  /** A square that holds one icon. */
  iconOnly?: boolean;
  ref?: Ref<HTMLButtonElement>;
  /** For tests that look for the button. */
  "data-testid"?: string;
}

/**
 * Spinner diameters in pixels. They equal the icon sizes in `useIconSizes`, so a spinner fills the
 * room of the icon it stands in for.
 */
const progressSize: Record<ButtonSize, number> = { tiny: 10, small: 12, medium: 14, large: 14 };

/**
 * The type argument names the two classes that other rules refer to: `hover` reveals the substrate
 * and `busyIcon` hides the content, both as direct children of the button. Wrapping either span in
 * another element would break those selectors.
 */
const useStyles = defineStyles<void, "substrate" | "content">()((_theme, _parameters, classes) => ({
  fullWidth: { width: "100%" },
  base: {
    position: "relative",
    display: "inline-flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    border: "none",
    background: "var(--buttonColor)",
    color: "var(--white)",
    cursor: "default",
    fontFamily: "inherit",
    fontWeight: 500,
    textTransform: "none",
    maxWidth: "100%",
    whiteSpace: "nowrap",
    transition: "background-color 0.1s, color 0.1s",
    ...noDrag,
    "&:focus-visible": focusRing,
  },
  hover: {
    [`&:hover > .${classes.substrate}, &:focus-visible > .${classes.substrate}`]: {
      opacity: "var(--substrateOpacity)",
    },
  },
  busyIcon: { [`& > .${classes.content}`]: { opacity: 0 } },
  disabled: {
    "&.Mui-disabled": { "--buttonColor": "var(--button-disabled)", color: "var(--text-disabled)" },
  },
  substrate: {
    position: "absolute",
    inset: 0,
    borderRadius: "inherit",
    background: "var(--substrateColor)",
    opacity: 0,
    transition: "opacity 0.1s ease",
  },
  content: {
    position: "relative",
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    minWidth: 0,
    transition: "opacity 0.1s",
  },
  progressLayer: {
    position: "absolute",
    inset: 0,
    background: "inherit",
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    borderRadius: "inherit",
  },
  spinner: { color: "var(--text-disabled)" },
}));

/**
 * Sets the layer that the `hover` class fades in. With white and 0.25, the substrate goes from
 * opacity 0 to a quarter-strength white over the button's own colour.
 */
const overlay = (color: string, opacity: number) => ({
  "--substrateColor": color,
  "--substrateOpacity": opacity,
});

/**
 * Fill, overlay and text colour for each name. Entries without a `color` of their own, such as
 * `accent`, keep the white text of `base`.
 */
const useColors = defineStyles()({
  regular: {
    "--buttonColor": "var(--button-regular-light)",
    ...overlay("var(--white)", 0.25),
    color: "var(--text-primary)",
  },
  regularLight: {
    "--buttonColor": "var(--button-regular-light)",
    ...overlay("var(--white)", 0.25),
    color: "var(--text-secondary)",
  },
  destructive: { "--buttonColor": "var(--button-destructive)", ...overlay("var(--white)", 0.25) },
  accent: { "--buttonColor": "var(--button-accent)", ...overlay("var(--white)", 0.25) },
  white: { "--buttonColor": "var(--white)", ...overlay("var(--black)", 0.15), color: "var(--dark-grey-1)" },
  promo: { "--buttonColor": "var(--gradient-universal-main)", ...overlay("var(--white)", 0.25) },
});

/**
 * The text takes what would have been the fill. `--buttonColor` is not set here, so a ghost button
 * needs its class from `useColors` as well.
 */
const ghost = { background: "transparent", color: "var(--buttonColor)" };

/**
 * These classes come after those of `useColors` and replace the fill, the overlay and, for the two
 * regular colours, the text colour. The `white` overlay turns from black to white, since it no
 * longer lies on a white fill.
 */
const useGhostColors = defineStyles()({
  regular: { ...ghost, ...overlay("var(--dark-grey-6)", 0.15), color: "var(--text-primary)" },
  regularLight: {
    ...ghost,
    ...overlay("var(--dark-grey-6)", 0.15),
    color: "var(--text-secondary)",
    "&:hover": { color: "var(--text-primary)" },
  },
  destructive: { ...ghost, ...overlay("var(--button-destructive)", 0.15) },
  accent: { ...ghost, ...overlay("var(--button-accent)", 0.15) },
  white: { ...ghost, ...overlay("var(--white)", 0.15) },
  promo: { ...ghost, ...overlay("var(--button-accent)", 0.15) },
});

const useSizes = defineStyles()({
  tiny: {
    height: 20,
    padding: "2px 5px",
    borderRadius: "var(--corner-radius-small)",
    fontSize: 12,
    lineHeight: "16px",
    letterSpacing: 0,
  },
  small: {
    height: 24,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-increased)",
    fontSize: 14,
    lineHeight: "150%",
  },
  medium: {
    height: 30,
    padding: "11px 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    fontSize: 14,
    lineHeight: "150%",
  },
  large: {
    height: 36,
    padding: "0 16px",
    borderRadius: "var(--corner-radius-medium)",
    fontSize: 14,
    lineHeight: "150%",
  },
});

/**
 * Overrides the padding and width that come with the size class. Only an svg without a class gets
 * the icon size, so an icon that carries its own class can set its own dimensions.
 */
const square = (side: number, icon: number) => ({
  width: side,
  minWidth: side,
  height: side,
  padding: 0,
  "& svg:not([class])": { width: icon, height: icon },
});

/**
 * The sides match the heights in `useSizes`, so a square lines up with a text button of the same
 * size. A medium one is 30 wide with an icon of 14, which leaves 8 on each side.
 */
const useIconSizes = defineStyles()({
  tiny: square(20, 10),
  small: square(24, 12),
  medium: square(30, 14),
  large: square(36, 14),
});

/** The standard button, in four sizes and six colours. */
export function Button({
  type = "button",
  size = "large",
  color = "regular",
  variant = "contained",
  fullWidth,
  disabled = false,
  className,
  disableHover,
  progress = false,
  progressPosition = "left",
  leftIcon,
  rightIcon,
  customTransparency,
  iconOnly,
  children,
  ref,
  ...buttonProps
}: ButtonProps) {
  const { classes, cx } = useStyles();
  const { classes: colors } = useColors();
  const { classes: ghostColors } = useGhostColors();
  const { classes: sizes } = useSizes();
  const { classes: iconSizes } = useIconSizes();
  // A busy button is truly disabled, so the browser also drops keyboard presses and a submit
  // button cannot send its form twice.
  const isDisabled = disabled || progress;
  // Turns true on mount or, for a button that starts disabled or busy, once that state ends.
  const element = useLateFocus(Boolean(buttonProps.autoFocus) && !isDisabled);

  // `ref`, `type`, `disabled` and `className` follow the spread because they are computed here.
  // The order of the classes matters too: the square must come after the size it overrides, the
  // ghost colours after the plain ones, and the caller's class last. The disabled rule changes
  // `--buttonColor` and the text colour, but leaves a ghost's background transparent.
  return (
    <ButtonBase
      disableRipple={progress}
      {...buttonProps}
      ref={useForkRef(ref, element)}
      type={type}
      disabled={isDisabled}
      aria-busy={progress || undefined}
      className={cx(
        fullWidth && classes.fullWidth,
        !disableHover && classes.hover,
        progress && iconOnly && classes.busyIcon,
        classes.base,
        colors[color],
        sizes[size],
        iconOnly && iconSizes[size],
        variant === "ghost" && ghostColors[color],
        classes.disabled,
        className,
      )}
    >
      {!customTransparency && <span className={classes.substrate} />}
      {iconOnly ? (
        <span className={classes.content}>{children}</span>
      ) : (
        <ButtonContent {...{ size, progress, progressPosition, leftIcon, rightIcon, children }} />
      )}
      {iconOnly && progress && (
        <span className={classes.progressLayer}>
          <Spinner size={size} />
        </span>
      )}
    </ButtonBase>
  );
}

/** A button that was still disabled when it should have got the focus takes it later, if no other control has it. */
function useLateFocus(isDue: boolean) {
  // Shared with the caller's own ref through `useForkRef`, so both point at the same element.
  const element = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The active element contains the button when it is the body, a surrounding dialog or the
    // button itself, and then focus may move. A focused text field does not contain it and keeps
    // the focus. The effect depends on `isDue` alone, so ordinary renders never pull the focus
    // back.
    if (isDue && document.activeElement?.contains(element.current)) element.current?.focus();
  }, [isDue]);
  return element;
}

/**
 * Icons stand 10 pixels from the label, or 5 in the two smaller sizes.
 */
const useContentStyles = defineStyles()({
  label: { position: "relative", overflow: "hidden", textOverflow: "ellipsis" },
  icon: { display: "inline-flex" },
  hidden: { opacity: 0 },
  side: { position: "relative", display: "inline-flex", flexShrink: 0 },
  left: { marginRight: 10 },
  leftNarrow: { marginRight: 5 },
  right: { marginLeft: 10 },
  rightNarrow: { marginLeft: 5 },
  /** The spinner replaces the icon, or the label if there is no icon, so that the button keeps its width. */
  spinnerPlace: {
    position: "absolute",
    inset: 0,
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
  },
});

type ContentProps = Required<Pick<ButtonProps, "size" | "progress" | "progressPosition">> &
  Pick<ButtonProps, "leftIcon" | "rightIcon" | "children">;

function ButtonContent({ size, progress, progressPosition, leftIcon, rightIcon, children }: ContentProps) {
  const { classes, cx } = useContentStyles();
  // The label gives way only if the spinner's side has no icon. With `progressPosition` "left" and
  // just a right icon, the label is hidden and the right icon stays visible.
  const isOverLabel = progress && !(progressPosition === "left" ? leftIcon : rightIcon);
  return (
    <>
      <SideContent side="left" icon={leftIcon} {...{ size, progress, progressPosition }} />
      <span className={cx(classes.label, isOverLabel && classes.hidden)}>{children}</span>
      <SideContent side="right" icon={rightIcon} {...{ size, progress, progressPosition }} />
    </>
  );
}

type SideContentProps = Required<Pick<ButtonProps, "size" | "progress" | "progressPosition">> & {
  side: "left" | "right";
  icon?: ReactNode;
};

function SideContent({ side, icon, size, progress, progressPosition }: SideContentProps) {
  const { classes, cx } = useContentStyles();
  // True for one side at most, so a button never shows two spinners.
  const hasSpinner = progress && progressPosition === side;
  if (!icon && !hasSpinner) return null;

  const spinner = hasSpinner && (
    <span className={classes.spinnerPlace}>
      <Spinner size={size} />
    </span>
  );
  // Without the positioned wrapper below, the spinner is centred on the whole button, over the
  // label that `ButtonContent` has hidden. With an icon, the wrapper confines it to the icon's
  // place.
  if (!icon) return spinner;

  const isNarrow = size === "tiny" || size === "small";
  return (
    <span className={cx(classes.side, isNarrow ? classes[`${side}Narrow`] : classes[side])}>
      <span className={cx(classes.icon, hasSpinner && classes.hidden)}>{icon}</span>
      {spinner}
    </span>
  );
}

/**
 * Hidden from screen readers, which learn of the progress from `aria-busy` on the button.
 */
function Spinner({ size }: { size: ButtonSize }) {
  const { classes } = useStyles();
  return (
    <LibraryCircularProgress
      size={progressSize[size]}
      thickness={5}
      className={classes.spinner}
      aria-hidden
    />
  );
}
