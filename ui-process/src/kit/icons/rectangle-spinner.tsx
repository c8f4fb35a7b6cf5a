/*
 * Shows a progress mark behind its content so that only a rim of it is visible. A circle is drawn
 * larger than the content, clipped to a box 2 pixels bigger on each side, and the content is
 * painted over its middle. CSS animations move the dash, and the end of the fade tells the
 * component to remove a spinner that plays once. The exported wrapper presets the status and the
 * colour.
 */
import { keyframes } from "@emotion/react";
import { type AnimationEvent, type ReactNode, useEffect, useState } from "react";
import { AUTO_ANIMATION_DURATION } from "../constants.ts";
import { defineStyles } from "../define-styles.ts";

/** "auto" plays once and disappears; "error" is static and red; "none" or no value shows no spinner. */
export type SpinnerStatus = "pending" | "auto" | "error" | "success" | "none";

interface RectangleSpinnerImplProps {
  /**
   * Goes to the clipped layer of the spinner; spinnerContainerClassName goes to the outermost
   * element, from which the inner ones inherit their corner radius.
   */
  className?: string;
  spinnerContainerClassName?: string;
  children?: ReactNode;
  status?: SpinnerStatus;
  color?: string;
  /**
   * The solid stroke is 8 wide on a radius of 4, so it fills the circle from the centre and the
   * dash becomes a wedge; the thin one is a narrow ring.
   */
  shape?: "solid" | "thin";
}

/** Length of the circle that the dash runs on: radius 4. */
const length = 2 * Math.PI * 4;

/**
 * Moves by exactly one circumference, about 25.13, which is also one period of the dash pattern,
 * so the loop has no visible jump.
 */
const run = keyframes({
  from: { strokeDashoffset: 0 },
  to: { strokeDashoffset: -length },
});
/**
 * Starts with the same visible part as the running dash, 30% or about 7.54, and grows it until the
 * ring is closed.
 */
const closeRing = keyframes({
  from: { strokeDasharray: `${length * 0.3} ${length}` },
  to: { strokeDasharray: `${length} 0` },
});
const fadeIn = keyframes({ from: { opacity: 0 }, to: { opacity: 1 } });
const fadeOut = keyframes({ from: { opacity: 1 }, to: { opacity: 0 } });

/**
 * Dash and gap add up to the circumference, so there is one dash on the circle.
 */
const dash = { strokeDasharray: `${length * 0.3} ${length * 0.7}` };

const useStyles = defineStyles()({
  spinnerContainer: { position: "relative", display: "flex", borderRadius: "inherit" },
  content: { position: "relative", display: "flex", borderRadius: "inherit" },
  spinner: {
    position: "absolute",
    inset: -2,
    overflow: "hidden",
    borderRadius: "inherit",
    "& svg": {
      position: "absolute",
      top: "50%",
      left: "50%",
      width: 100,
      height: 100,
      transform: "translate(-50%, -50%) rotate(-90deg)",
    },
  },
  pending: {
    animation: `${fadeIn} 0.5s`,
    "& circle": { ...dash, animation: `${run} 1s linear infinite` },
  },
  auto: {
    animation: `${fadeOut} ${AUTO_ANIMATION_DURATION * 0.25}ms ${AUTO_ANIMATION_DURATION * 0.75}ms forwards`,
    "& circle": {
      ...dash,
      animation: `${run} 1s linear infinite, ${closeRing} ${AUTO_ANIMATION_DURATION * 0.2}ms 1s forwards`,
    },
  },
  error: { background: "var(--universal-danger)" },
  success: {},
});

/** A dash that runs around its content, along the outline of whatever shape the content has. */
export function RectangleSpinnerImpl({
  className,
  spinnerContainerClassName,
  children,
  status,
  color = "var(--button-accent)",
  shape = "solid",
}: RectangleSpinnerImplProps) {
  const { classes, cx } = useStyles();
  // Starts as true for "auto" so that the first render already shows the spinner; the effect
  // covers a later change to "auto". Once it has played, it plays again only after another status
  // came in between.
  const [isPlaying, setPlaying] = useState(status === "auto");
  useEffect(() => {
    if (status === "auto") setPlaying(true);
  }, [status]);

  // The end of closeRing on the circle bubbles up to this handler as well, so the name is checked;
  // otherwise the spinner would vanish before its fade.
  const stopPlaying = (event: AnimationEvent) => {
    if (event.animationName === fadeOut.name) setPlaying(false);
  };
  // For "auto" the status alone is not enough, because it stays the same after the animation is
  // over.
  const isShown = status && status !== "none" && (status !== "auto" || isPlaying);

  return (
    <span className={cx(classes.spinnerContainer, spinnerContainerClassName)}>
      {isShown && (
        <span className={cx(classes.spinner, classes[status], className)} onAnimationEnd={stopPlaying}>
          <svg viewBox="0 0 16 16" aria-hidden>
            <circle
              cx={8}
              cy={8}
              r={4}
              fill="none"
              stroke={color}
              strokeWidth={shape === "solid" ? 8 : 0.5}
              strokeDasharray="0 100"
              data-fallback="edge"
            />
          </svg>
        </span>
      )}
      <span className={classes.content}>{children}</span>
    </span>
  );
}

/** The spinner around the icon of a tab. */
export function RectangleSpinner({
  status = "pending",
  ...props
}: Omit<RectangleSpinnerImplProps, "color" | "shape">) {
  // The status comes after the spread and is "pending" when left out, whereas RectangleSpinnerImpl
  // shows nothing without one.
  return (
    <RectangleSpinnerImpl
      {...props}
      status={status}
      color="var(--progress-spinner-color, var(--button-accent))"
    />
  );
}
