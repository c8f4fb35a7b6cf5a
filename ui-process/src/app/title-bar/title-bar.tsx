import type { ComponentPropsWithRef } from "react";
import { cx, defineStyles } from "../../kit/define-styles.ts";

interface TitleBarProps extends ComponentPropsWithRef<"div"> {
  /** Whether the window can be moved by it. */
  enabled?: boolean;
}

const useStyles = defineStyles()({
  drag: { ...({ WebkitAppRegion: "drag" } as object) },
});

/** The area by which the window is dragged when it has no system frame. */
export function TitleBar({ enabled = true, className, ...elementProps }: TitleBarProps) {
  const { classes } = useStyles();
  return <div {...elementProps} className={cx(enabled && classes.drag, className)} />;
}
