import { type ReactNode, useEffect, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";

const SWITCH_MS = 75;

const useStyles = defineStyles()({
  screen: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    minHeight: 0,
    animation: `kit-fade-in ${SWITCH_MS}ms`,
    transition: `opacity ${SWITCH_MS}ms`,
  },
  leaving: { opacity: 0 },
});

/** Lets the old screen leave before the new one enters, and moves the focus along. */
export function ScreenSwitch({ screenKey, children }: { screenKey: string | number; children: ReactNode }) {
  const { classes, cx } = useStyles();
  const [shownKey, setShownKey] = useState(screenKey);
  const screen = useRef<HTMLDivElement>(null);
  const isLeaving = shownKey !== screenKey;
  // A screen that leaves stays as it was.
  const shownChildren = useRef(children);
  if (!isLeaving) shownChildren.current = children;

  useEffect(() => {
    if (!isLeaving) return;
    // A timer, because a hidden page never fires the end of the transition.
    const timer = setTimeout(() => {
      setShownKey(screenKey);
      setTimeout(moveFocus, SWITCH_MS, screen);
    }, SWITCH_MS);
    return () => clearTimeout(timer);
  }, [isLeaving, screenKey]);

  return (
    <div
      key={shownKey}
      ref={screen}
      tabIndex={-1}
      className={cx(classes.screen, isLeaving && classes.leaving)}
    >
      {shownChildren.current}
    </div>
  );
}

/** Moves the focus to the new screen, unless it was elsewhere in the dialog. */
function moveFocus({ current: screen }: { current: HTMLElement | null }): void {
  const focused = document.activeElement;
  const isInBody = focused === document.body || screen?.parentElement?.contains(focused);
  if (screen && isInBody && !screen.contains(focused)) screen.focus();
}
