/*
 * Draws one step as a coloured disc with a white glyph and, around it, an optional turning ring.
 * The step's name selects the glyph, its status the colour and its animation the ring's motion.
 * The colours are shared with the progress bar, so that the line matches its icons.
 */
import { keyframes } from "@emotion/react";
import { mdiDotsHorizontal, mdiSwapHorizontal } from "@mdi/js";
import { defineStyles } from "../kit/define-styles.ts";
import { createIcon, type Icon } from "../kit/icons/create-icon.tsx";
import type { FlowStep } from "./flow-steps.ts";
import { ConnectionGlyph, lookOfQuestion, stepGlyph } from "./questions.tsx";

const TerminalGlyph = createIcon(
  "TerminalGlyph",
  { width: 12, height: 8, viewBox: "0 0 9 6" },
  <path d="M0.7 0.7L3 3L0.7 5.3M4.5 5.3H8.3" stroke="currentColor" strokeWidth="1.4" strokeLinecap="round" />,
);

/** Of the steps that are no questions; all others show the connection icon. */
const glyphs: Record<string, Icon> = {
  terminal: TerminalGlyph,
  portForwarding: stepGlyph(mdiSwapHorizontal),
  collapsed: stepGlyph(mdiDotsHorizontal),
};

export const statusColors: Record<FlowStep["status"], string> = {
  disabled: "var(--cf-step-disabled)",
  progress: "var(--blue)",
  error: "var(--red-dark)",
  success: "var(--button-accent)",
  warning: "var(--orange)",
};

/**
 * With only an end given, the turn starts from the ring's own unrotated state and, repeated
 * linearly, shows no jump.
 */
const turn = keyframes({ to: { rotate: "360deg" } });
const vanish = keyframes({ to: { opacity: 0 } });

/**
 * The inline colour on the disc reaches its background and the ring's stroke through currentColor,
 * which is why the glyph has to set white again for itself. The ring's inset of -4 adds 4 pixels
 * on each side: 24 + 8 = 32. In "hide" the ring fades from 0.7 s to 1.2 s, in "finish" from 0.5 s
 * to 1 s, and "forwards" keeps it invisible after that.
 */
const useStyles = defineStyles()({
  step: {
    position: "relative",
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    width: 24,
    height: 24,
    borderRadius: "50%",
    color: "var(--white)",
    background: "currentColor",
    transition: "color 0.3s",
  },
  glyph: { position: "relative", display: "flex", color: "var(--white)" },
  ring: { position: "absolute", inset: -4, width: 32, height: 32, pointerEvents: "none" },
  active: { animation: `${turn} 1s linear infinite` },
  hide: { animation: `${turn} 1s linear infinite, ${vanish} 0.5s 0.7s forwards` },
  finish: { animation: `${turn} 1s linear infinite, ${vanish} 0.5s 0.5s forwards` },
});

interface StepIconProps {
  step: FlowStep;
  isTabActive: boolean;
  className?: string;
}

/** One step of a connection, with a ring that spins while the step is in progress. */
export function StepIcon({ step, isTabActive, className }: StepIconProps) {
  const { classes, cx } = useStyles();
  const { name, status, animation } = step;
  // Question names win over the other glyphs, and an unknown name still gets the connection icon.
  const Glyph = lookOfQuestion(name)?.icon ?? glyphs[name] ?? ConnectionGlyph;
  // A user who returns to a failed connection must not find a ring still spinning.
  const hasRing = animation !== "none" && (isTabActive || status !== "error");
  // Keying the ring by its animation remounts it when that changes, so each animation starts from
  // its beginning. The path is three quarters of a circle, which makes the turning visible.
  return (
    <span className={cx(classes.step, className)} style={{ color: statusColors[status] }} title={name}>
      {hasRing && (
        <svg key={animation} className={cx(classes.ring, classes[animation])} viewBox="0 0 32 32" aria-hidden>
          <path
            d="M16 29A13 13 0 1 0 3 16"
            fill="none"
            stroke="currentColor"
            strokeWidth="5"
            strokeLinecap="round"
          />
        </svg>
      )}
      <span className={classes.glyph}>
        <Glyph />
      </span>
    </span>
  );
}
