import LibraryTooltip, { type TooltipProps as LibraryProps } from "@mui/material/Tooltip";
import type { ComponentPropsWithRef } from "react";
import { type TerminalColors, themeColors, useThemeColors } from "../colors/terminal-theme-colors.tsx";
import { defineStyles } from "../define-styles.ts";

export interface TooltipProps extends Omit<LibraryProps, "slots" | "slotProps"> {
  /** Moves the arrow along its edge, in pixels. */
  arrowOffset?: number;
  tooltipClassName?: string;
  dark?: boolean;
  /** Draws the bubble in the colours of a terminal. */
  colorScheme?: TerminalColors;
  /** Anchors the bubble to this element instead of the child. */
  anchorEl?: Element | null;
}

/** The outline of an arrow that grows out of its edge, in a box of 24 by 11. */
const up = "M0 11C5 11 7 8.5 9 5C10.5 2 13.5 2 15 5C17 8.5 19 11 24 11Z";
const down = "M0 0C5 0 7 2.5 9 6C10.5 9 13.5 9 15 6C17 2.5 19 0 24 0Z";
const left = "M11 0C11 5 8.5 7 5 9C2 10.5 2 13.5 5 15C8.5 17 11 19 11 24Z";
const right = "M0 0C0 5 2.5 7 6 9C9 10.5 9 13.5 6 15C2.5 17 0 19 0 24Z";

const shape = (path: string) => ({ clipPath: `path("${path}")` });
const whenPlaced = (side: string) => `[data-popper-placement*="${side}"] &`;

const useStyles = defineStyles()({
  layer: { zIndex: 2300 },
  bubble: {
    "--tooltip-color": "var(--card-c)",
    maxWidth: 300,
    padding: "12px 13px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--tooltip-color)",
    color: "var(--main-color)",
    filter: "drop-shadow(0 5px 10px rgb(0 0 0 / 15%))",
    fontSize: 12,
    fontWeight: 450,
    lineHeight: "15px",
    overflowWrap: "anywhere",
  },
  terminal: { "--tooltip-color": themeColors.backgroundColor, color: themeColors.foregroundColor },
  arrow: {
    position: "absolute",
    width: 24,
    height: 11,
    background: "var(--tooltip-color)",
    [whenPlaced("bottom")]: { top: -10, marginLeft: "var(--arrow-offset)", ...shape(up) },
    [whenPlaced("top")]: { bottom: -10, marginLeft: "var(--arrow-offset)", ...shape(down) },
    [whenPlaced("right")]: {
      left: -10,
      width: 11,
      height: 24,
      marginTop: "var(--arrow-offset)",
      ...shape(left),
    },
    [whenPlaced("left")]: {
      right: -10,
      width: 11,
      height: 24,
      marginTop: "var(--arrow-offset)",
      ...shape(right),
    },
  },
});

/** Our own element, because the library makes its arrow from a rotated square. */
function TooltipArrow({ ref, style }: ComponentPropsWithRef<"span">) {
  return <span ref={ref} style={style} className={useStyles().classes.arrow} />;
}

/** A short explanation that shows after the pointer has rested on something, or while it has the focus. */
export function Tooltip({
  arrowOffset = 0,
  className,
  tooltipClassName,
  dark,
  colorScheme,
  anchorEl,
  enterDelay = 500,
  ...tooltipProps
}: TooltipProps) {
  const { classes, cx } = useStyles();
  const { terminalColors } = useThemeColors(colorScheme);
  return (
    <LibraryTooltip
      {...tooltipProps}
      enterDelay={enterDelay}
      slots={{ arrow: TooltipArrow }}
      slotProps={{
        popper: {
          ...(anchorEl && { anchorEl }),
          className: cx(classes.layer, dark && "vellmar-dark-theme", className),
        },
        tooltip: {
          className: cx(terminalColors, classes.bubble, colorScheme && classes.terminal, tooltipClassName),
          style: { "--arrow-offset": `${arrowOffset}px` },
        },
      }}
    />
  );
}
