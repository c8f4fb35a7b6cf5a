import ButtonBase from "@mui/material/ButtonBase";
import type { MouseEvent, ReactNode } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import { Tooltip, type TooltipProps } from "../kit/popups/tooltip.tsx";
import { innerFocusRing, noDrag } from "../kit/shared-rules.ts";

const useStyles = defineStyles()({
  control: {
    flexShrink: 0,
    gap: 4,
    minWidth: "var(--tab-control-size, 20px)",
    height: "var(--tab-control-size, 20px)",
    borderRadius: 6,
    color: "inherit",
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 12,
    fontWeight: 500,
    ...noDrag,
    "&:hover": { background: "color-mix(in srgb, currentcolor 18%, transparent)" },
    "&:focus-visible": innerFocusRing,
    "& svg": { flexShrink: 0 },
  },
});

interface TabControlProps {
  /** The accessible name. */
  label: string;
  tooltip?: ReactNode;
  tooltipPlacement?: TooltipProps["placement"];
  isPressed?: boolean;
  onClick: () => void;
  className?: string;
  children: ReactNode;
}

/** A small button in the colours around it. It leaves the focus in the terminal, and its click goes no further. */
export function TabControl({
  label,
  tooltip,
  tooltipPlacement,
  isPressed,
  onClick,
  className,
  children,
}: TabControlProps) {
  const { classes, cx } = useStyles();
  const button = (
    <ButtonBase
      disableRipple
      aria-label={label}
      aria-pressed={isPressed}
      className={cx(classes.control, className)}
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation();
        onClick();
      }}
    >
      {children}
    </ButtonBase>
  );
  if (!tooltip) return button;
  return (
    <Tooltip title={tooltip} placement={tooltipPlacement} disableInteractive>
      {button}
    </Tooltip>
  );
}

/**
 * Captures the clicks of a bar whose buttons rearrange the terminals: the second click of a double click would hit the
 * button that now lies under the pointer, and close a terminal or turn the broadcast on.
 */
export function ignoreSecondClick(event: MouseEvent<HTMLElement>): void {
  const isInPopup = !event.currentTarget.contains(event.target as Node);
  if (event.detail > 1 && !isInPopup) event.stopPropagation();
}
