import type { Placement } from "@floating-ui/react";
import { useMemo } from "react";
import type { Anchor } from "../popups/positioned-layer.tsx";

interface Corner {
  vertical: "top" | "center" | "bottom";
  horizontal: "left" | "center" | "right";
}

/** A menu's position: its `transformOrigin` is placed on the `anchorOrigin` of an element, or on a point. */
export interface MenuAnchor {
  anchorEl?: Element | null;
  anchorReference?: "anchorEl" | "anchorPosition";
  anchorPosition?: { top: number; left: number };
  anchorOrigin?: Corner;
  transformOrigin?: Corner;
}

const share = { top: 0, left: 0, center: 0.5, bottom: 1, right: 1 };

/** The menu's anchor point, as a virtual element without a size. */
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
        // The element under the pointer determines which part of the page the menu belongs to.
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

/** The placement of a menu that touches its anchor point with the given corner. */
export function placementOf({ vertical, horizontal }: Corner): Placement {
  if (vertical === "center") return horizontal === "right" ? "left" : "right";
  const side = vertical === "top" ? "bottom" : "top";
  if (horizontal === "center") return side;
  return horizontal === "left" ? `${side}-start` : `${side}-end`;
}
