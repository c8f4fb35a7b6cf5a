import type { Placement } from "@floating-ui/react";
import Fade from "@mui/material/Fade";
import { type ReactNode, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { type Anchor, PositionedLayer } from "../popups/positioned-layer.tsx";

interface TextFieldDropdownProps {
  isOpen: boolean;
  /** The field to which the panel is anchored. */
  anchorEl: Anchor | null | undefined;
  placement?: Placement;
  /** Pixels along the field's edge, and away from it. */
  offset?: readonly [along: number, away: number];
  arrowOffset?: number;
  disableArrow?: boolean;
  /** Lets the panel move to the other side when there is no room. */
  popperFlip?: boolean;
  /** Keeps the panel inside the window. */
  popperPreventOverflow?: { enabled: boolean; padding?: number };
  disablePortal?: boolean;
  fullWidth?: boolean;
  /** Milliseconds. */
  fadeTime?: number;
  className?: string;
  popperClassName?: string;
  children: ReactNode;
}

const useStyles = defineStyles()({
  panel: {
    position: "relative",
    minWidth: 180,
    padding: 5,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--menu-bg-color, var(--card-c))",
    boxShadow: "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 15%)",
    color: "var(--text-primary)",
  },
  fullWidth: { width: "100%" },
  arrow: {
    position: "absolute",
    left: "var(--arrow-offset)",
    width: 12,
    height: 12,
    background: "var(--menu-bg-color, var(--card-c))",
    transform: "rotate(45deg)",
    '[data-side="bottom"] > &': { top: -5, boxShadow: "-1px -1px 0 var(--border-light)" },
    '[data-side="top"] > &': { bottom: -5, boxShadow: "1px 1px 0 var(--border-light)" },
  },
});

/** A list of suggestions under a field. The field keeps the focus. */
export function TextFieldDropdown({
  isOpen,
  anchorEl,
  placement = "bottom-start",
  offset,
  arrowOffset = 0,
  disableArrow,
  popperFlip,
  popperPreventOverflow,
  disablePortal,
  fullWidth,
  fadeTime = 350,
  className,
  popperClassName,
  children,
}: TextFieldDropdownProps) {
  const { classes, cx } = useStyles();
  const [arrow, setArrow] = useState<HTMLElement | null>(null);
  // While it fades out it keeps its size: a list that grew would catch the click that has closed it.
  const shown = useRef(children);
  if (isOpen) shown.current = children;
  if (!anchorEl) return null;

  return (
    <Fade in={isOpen} timeout={fadeTime} mountOnEnter unmountOnExit>
      <PositionedLayer
        anchor={anchorEl}
        disablePortal={disablePortal}
        fullWidth={fullWidth}
        className={popperClassName}
        position={{
          placement,
          offset,
          flips: popperFlip,
          windowMargin: popperPreventOverflow?.enabled ? (popperPreventOverflow.padding ?? 0) : undefined,
          arrowElement: arrow,
          arrowPadding: { left: 15, right: 30 },
        }}
      >
        {!disableArrow && (
          <span ref={setArrow} className={classes.arrow} style={{ marginLeft: arrowOffset }} />
        )}
        <div className={cx(classes.panel, fullWidth && classes.fullWidth, className)}>{shown.current}</div>
      </PositionedLayer>
    </Fade>
  );
}
