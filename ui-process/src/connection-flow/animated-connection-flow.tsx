import { keyframes } from "@emotion/react";
import type { ReactNode } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import { holdsKeyboard } from "../terminal/keyboard-holder.ts";

const vanish = keyframes({ to: { opacity: 0 } });

const useStyles = defineStyles()({
  screen: {
    position: "absolute",
    inset: 0,
    zIndex: 1,
    display: "flex",
    background: "var(--cf-main-background)",
    // The delay lets a connection that asks nothing finish before the flow becomes visible.
    animation: "kit-fade-in 150ms 100ms both",
  },
  leaving: { animation: `${vanish} 250ms 400ms both` },
});

interface AnimatedConnectionFlowProps {
  /** The connection is established: its steps stay visible for a moment and then reveal what was connected. */
  isSuccess: boolean;
  onLeft?: () => void;
  className?: string;
  children: ReactNode;
}

/** Covers a terminal, or whatever else is being connected, while the connection asks the user. */
export function AnimatedConnectionFlow({
  isSuccess,
  onLeft,
  className,
  children,
}: AnimatedConnectionFlowProps) {
  const { classes, cx } = useStyles();
  return (
    <div
      {...(!isSuccess && holdsKeyboard)}
      className={cx(classes.screen, isSuccess && classes.leaving, className)}
      onAnimationEnd={(event) => {
        if (isSuccess && event.target === event.currentTarget) onLeft?.();
      }}
    >
      {children}
    </div>
  );
}
