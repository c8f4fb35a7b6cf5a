import type { Placement } from "@floating-ui/react";
import { useMemo } from "react";
import type { Anchor } from "../popups/positioned-layer.tsx";

export interface Corner {
  vertical: "top" | "center" | "bottom";
  horizontal: "left" | "center" | "right";
}

/** Where a menu hangs: its `transformOrigin` comes to lie on the `anchorOrigin` of an element, or on a point. */
export interface MenuAnchor {
  anchorEl?: Element | null;
  anchorReference?: "anchorEl" | "anchorPosition";
  anchorPosition?: { top: number; left: number };
  anchorOrigin?: Corner;
  transformOrigin?: Corner;
}

const share = { top: 0, left: 0, center: 0.5, bottom: 1, right: 1 };

/** The point from which a menu hangs, as an element without a size. */
export function useAnchorPoint({
  anchorEl,
  anchorReference = "anchorEl",
  anchorPosition,
  anchorOrigin = { vertical: "bottom", horizontal: "left" },
}: MenuAnchor): Anchor | undefined {
  const { top, left } = anchorPosition ?? {};
  const { vertical, horizontal } = anchorOrigin;
  return useMemo(() => {
    if (anchorReference === "anchorPosition") {
      if (top === undefined || left === undefined) return undefined;
      return {
        // What lies under the pointer tells where the menu belongs.
        contextElement: document.elementFromPoint(left, top) ?? undefined,
        getBoundingClientRect: () => new DOMRect(left, top),
      };
    }
    if (!anchorEl) return undefined;
    return {
      contextElement: anchorEl,
      getBoundingClientRect() {
        const { x, y, width, height } = anchorEl.getBoundingClientRect();
        return new DOMRect(x + width * share[horizontal], y + height * share[vertical]);
      },
    };
  }, [anchorReference, anchorEl, top, left, vertical, horizontal]);
}

/** The side of the point on which a menu lies that touches it with the given corner. */
export function placementOf({ vertical, horizontal }: Corner): Placement {
  if (vertical === "center") return horizontal === "right" ? "left" : "right";
  const side = vertical === "top" ? "bottom" : "top";
  if (horizontal === "center") return side;
  return horizontal === "left" ? `${side}-start` : `${side}-end`;
}
