/*
 * Sets the security key emblem in the middle of two rings that swell and fade without end. The
 * rings are the pseudo-elements of the wrapping box and CSS alone moves them, so no state or timer
 * is involved.
 */
import { keyframes } from "@emotion/react";
import { defineStyles } from "../../kit/index.ts";
import { SecurityKeyEmblem } from "../parts/keyloom-icons.tsx";

/**
 * A ring grows from 90 px to 225 px across, 67.5 px beyond the box on each side, which the 70 px
 * margin of `place` takes up.
 */
const grow = keyframes({ from: { opacity: 0.6 }, to: { opacity: 0, transform: "scale(2.5)" } });

const useStyles = defineStyles()({
  place: {
    position: "relative",
    display: "grid",
    flexShrink: 0,
    placeItems: "center",
    width: 90,
    height: 90,
    margin: 70,
    "&::before, &::after": {
      content: '""',
      position: "absolute",
      inset: 0,
      border: "1px solid var(--keyloom-color-purple)",
      borderRadius: "50%",
      opacity: 0,
      animation: `${grow} 2000ms 500ms infinite ease-out`,
    },
    "&::after": { animationDelay: "1000ms" },
  },
});

/** Shows that the program waits for the security key. */
export function PulsingSecurityKey() {
  return (
    <div className={useStyles().classes.place}>
      <SecurityKeyEmblem />
    </div>
  );
}
