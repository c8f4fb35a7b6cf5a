import type { ComponentPropsWithRef } from "react";
import { cx, defineStyles } from "../../kit/define-styles.ts";
import { noDrag } from "../../kit/shared-rules.ts";

interface TitleBarProps extends ComponentPropsWithRef<"div"> {
  /** Whether the window can be moved by it. */
  enabled?: boolean;
}

const useStyles = defineStyles()({
  drag: { ...({ WebkitAppRegion: "drag" } as object) },
  noDrag: { ...noDrag },
});

/** The part of the window by which it is moved where the system draws no frame around it. */
export function TitleBar({ enabled = true, className, ...elementProps }: TitleBarProps) {
  const { classes } = useStyles();
  return <div {...elementProps} className={cx(enabled && classes.drag, className)} />;
}

/** `noDrag` takes an element out of the title bar around it: what is clicked must carry it. */
export const useTitleBarStyle = () => ({ noDrag: useStyles().classes.noDrag });
