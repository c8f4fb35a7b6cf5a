import {
  type AutoUpdateOptions,
  arrow as arrowMiddleware,
  autoUpdate,
  computePosition,
  flip,
  type Middleware,
  offset as offsetMiddleware,
  type Padding,
  type Placement,
  shift,
  type VirtualElement,
} from "@floating-ui/react";
import { useForkRef } from "@mui/material/utils";
import {
  type ComponentPropsWithoutRef,
  type ReactNode,
  type Ref,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { cx, defineStyles } from "../define-styles.ts";

export type Anchor = Element | VirtualElement;

export interface LayerPosition {
  placement: Placement;
  /** Pixels along the anchor's side, and away from it. */
  offset?: readonly [along: number, away: number];
  /** Moves to the other side of the anchor when there is no room. */
  flips?: boolean;
  /** Keeps this distance to the edges of the window; without it, the layer may leave the window. */
  windowMargin?: number;
  arrowElement?: Element | null;
  /** The parts of the layer's edge that the arrow must stay out of. */
  arrowPadding?: Padding;
}

interface PositionedLayerProps extends ComponentPropsWithoutRef<"div"> {
  anchor: Anchor;
  position: LayerPosition;
  /** Renders the layer in place instead of above everything. */
  disablePortal?: boolean;
  fullWidth?: boolean;
  ref?: Ref<HTMLDivElement>;
  children: ReactNode;
}

const useStyles = defineStyles()({
  layer: { position: "fixed", top: 0, left: 0, zIndex: 2200, width: "max-content" },
});

// Anchors don't move by themselves, and watching for that would cost more than rendering the menu.
const updateOptions: AutoUpdateOptions = { layoutShift: false };

/** A layer anchored to an element or a point: menus, popovers, lists under a field. */
export function PositionedLayer({
  anchor,
  position,
  disablePortal,
  fullWidth,
  className,
  ref,
  children,
  ...props
}: PositionedLayerProps) {
  const { classes } = useStyles();
  const element = useRef<HTMLDivElement>(null);
  // Determined once, because the anchor may be removed before the layer is.
  const [{ home, theme }] = useState(() => surroundingsOf(anchor));
  const latestPosition = useRef(position);
  latestPosition.current = position;

  useLayoutEffect(() => {
    const layer = element.current!;
    const update = () => place(layer, anchor, latestPosition.current, fullWidth);
    return autoUpdate(anchor, layer, update, updateOptions);
  }, [anchor, fullWidth]);

  const content = (
    <div
      {...props}
      ref={useForkRef(element, ref)}
      className={cx(classes.layer, !disablePortal && theme, className)}
    >
      {children}
    </div>
  );
  return disablePortal ? content : createPortal(content, home);
}

/**
 * A dialog traps the focus, so a layer opened from it must be rendered inside it. A layer opened from an
 * always-dark area is dark too.
 */
function surroundingsOf(anchor: Anchor) {
  const opener = anchor instanceof Element ? anchor : anchor.contextElement;
  const dark = opener?.closest(".vellmar-dark-theme");
  return {
    home: opener?.closest(".MuiModal-root") ?? document.body,
    theme: dark && dark !== document.body ? "vellmar-dark-theme" : undefined,
  };
}

async function place(layer: HTMLElement, anchor: Anchor, position: LayerPosition, fullWidth?: boolean) {
  if (fullWidth) layer.style.width = `${anchor.getBoundingClientRect().width}px`;
  const { placement, offset = [0, 0], flips, windowMargin, arrowElement, arrowPadding } = position;
  const middleware: (Middleware | false)[] = [
    offsetMiddleware({ crossAxis: offset[0], mainAxis: offset[1] }),
    Boolean(flips) && flip(),
    windowMargin !== undefined && shift({ padding: windowMargin, crossAxis: true }),
    Boolean(arrowElement) && arrowMiddleware({ element: arrowElement!, padding: arrowPadding }),
  ];
  const placed = await computePosition(anchor, layer, { placement, strategy: "fixed", middleware });
  layer.dataset.side = placed.placement.split("-")[0];
  layer.style.transform = `translate(${Math.round(placed.x)}px, ${Math.round(placed.y)}px)`;
  const { x, y } = placed.middlewareData.arrow ?? {};
  layer.style.setProperty("--arrow-offset", `${x ?? y ?? 0}px`);
}
