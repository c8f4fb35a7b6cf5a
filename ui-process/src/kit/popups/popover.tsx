/*
 * Shows a focusable dialog at an anchor while it is open. The outer component works out the anchor
 * and mounts the panel only when there is one; the panel's own mounting and unmounting then take
 * the focus and give it back. Presses outside and Escape only call `onClose`, so the popover stays
 * until the owner changes `open`.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { defineStyles } from "../define-styles.ts";
import { type MenuAnchor, placementOf, useAnchorPoint } from "../menus/menu-anchor.ts";
import { floatingShadow } from "../shared-rules.ts";
import { useOutsidePress } from "./open-layers.ts";
import { PositionedLayer } from "./positioned-layer.tsx";

interface PopoverProps extends MenuAnchor {
  open: boolean;
  onClose: () => void;
  className?: string;
  disablePortal?: boolean;
  /** Leaves the rest of the window usable while it is open. */
  disableBackdrop?: boolean;
  "aria-label"?: string;
  children: ReactNode;
}

const useStyles = defineStyles()({
  panel: {
    maxWidth: 360,
    maxHeight: "calc(100vh - 16px)",
    padding: 15,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: floatingShadow,
    color: "var(--text-primary)",
  },
});

/** Any content anchored to an element or a point; a press outside or Escape closes it. */
export function Popover({
  open,
  anchorOrigin,
  transformOrigin = { vertical: "top", horizontal: "left" },
  anchorEl,
  anchorReference,
  anchorPosition,
  disablePortal,
  ...panelProps
}: PopoverProps) {
  const anchor = useAnchorPoint({ anchorEl, anchorReference, anchorPosition, anchorOrigin });
  if (!open || !anchor) return null;
  return (
    <PositionedLayer
      anchor={anchor}
      position={{ placement: placementOf(transformOrigin), windowMargin: 8 }}
      disablePortal={disablePortal}
    >
      <PopoverPanel {...panelProps} anchorEl={anchorEl} />
    </PositionedLayer>
  );
}

type PanelProps = Omit<PopoverProps, "open" | "disablePortal">;

function PopoverPanel({
  onClose,
  anchorEl,
  className,
  disableBackdrop,
  children,
  "aria-label": label,
}: PanelProps) {
  const { classes, cx } = useStyles();
  const panel = useRef<HTMLDivElement>(null);
  useOutsidePress(panel, {
    isActive: true,
    onPress: onClose,
    // By default a press outside closes the popover and goes no further. With `disableBackdrop` it
    // also reaches its target, except on the anchor: there the click would get through to the very
    // button that may have opened the popover.
    letsThrough: (target) => Boolean(disableBackdrop) && !anchorEl?.contains(target),
  });
  useLayoutEffect(() => {
    // Must be read before the panel takes the focus, or the panel itself would be remembered as
    // the opener.
    const opener = document.activeElement as HTMLElement | null;
    panel.current?.focus({ preventScroll: true });
    return () => opener?.focus({ preventScroll: true });
  }, []);
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className={cx(classes.panel, className)}
      onKeyDown={(event) => {
        // Stops every key, not just Escape. React events bubble through a portal to the parent
        // components, so a slider around this popover would otherwise close on the same Escape.
        event.stopPropagation();
        if (event.key === "Escape") onClose();
      }}
    >
      {children}
    </div>
  );
}
