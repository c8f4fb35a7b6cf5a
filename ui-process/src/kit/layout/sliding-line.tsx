import { type ReactNode, useRef } from "react";
import { defineStyles } from "../define-styles.ts";

const useStyles = defineStyles()({
  line: { display: "grid", gridTemplateRows: "0fr", transition: "grid-template-rows 0.15s ease" },
  open: { gridTemplateRows: "1fr" },
  content: { display: "block", minHeight: 0, overflow: "hidden" },
});

/** A line that slides open and closed without a layout jump. Empty content closes it. */
export function SlidingLine({ children }: { children: ReactNode }) {
  const { classes, cx } = useStyles();
  const isOpen = Boolean(children);
  // While it closes, the line keeps showing its last content.
  const latest = useRef(children);
  if (isOpen) latest.current = children;
  return (
    <span className={cx(classes.line, isOpen && classes.open)}>
      <span className={classes.content}>{latest.current}</span>
    </span>
  );
}
