/*
 * Draws a ring that empties over the given milliseconds, with the seconds left in its middle. The
 * ring is a CSS animation and the number comes from a timer; both begin when the component
 * appears, which keeps them in step.
 */
import { keyframes } from "@emotion/react";
import { useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { useTimer } from "../../kit/hooks/small-hooks.ts";

const SIZE = 24;
const RADIUS = 10;
/**
 * The ring's circumference, about 62.8. A single dash of this length covers the whole ring, and
 * shifting it by the same length moves it out of sight.
 */
const LENGTH = 2 * Math.PI * RADIUS;

const runDown = keyframes({ to: { strokeDashoffset: LENGTH } });

const useStyles = defineStyles()({
  countdown: { position: "relative", display: "flex", width: SIZE, height: SIZE, margin: "-2px 0 -1px" },
  ring: { position: "absolute", inset: 0, fill: "none", strokeWidth: 2, transform: "rotate(-90deg)" },
  track: { stroke: "var(--border-basic)" },
  rest: {
    stroke: "var(--text-accent)",
    strokeLinecap: "round",
    strokeDasharray: LENGTH,
    animation: `${runDown} linear forwards`,
  },
  seconds: {
    margin: "auto",
    fontSize: 11,
    fontWeight: 500,
    fontVariantNumeric: "tabular-nums",
    lineHeight: 1,
  },
});

/** Runs down to zero over the milliseconds that remain. */
export function Countdown({ remaining }: { remaining: number }) {
  const { classes } = useStyles();
  // React calls the function for the first render only, so later renders keep the same start.
  const [startedAt] = useState(Date.now);
  // Rounds to the nearest second: 4600 ms show as 5, and less than 500 as 0.
  const seconds = Math.round(useTimer(startedAt, remaining) / 1000);
  return (
    <span className={classes.countdown} role="timer">
      <svg viewBox={`0 0 ${SIZE} ${SIZE}`} className={classes.ring} aria-hidden>
        <circle cx={SIZE / 2} cy={SIZE / 2} r={RADIUS} className={classes.track} />
        <circle
          cx={SIZE / 2}
          cy={SIZE / 2}
          r={RADIUS}
          className={classes.rest}
          style={{ animationDuration: `${remaining}ms` }}
        />
      </svg>
      <span className={classes.seconds}>{seconds}</span>
    </span>
  );
}
