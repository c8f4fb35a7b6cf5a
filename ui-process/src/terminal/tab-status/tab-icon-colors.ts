/*
 * Picks a tab icon's colours: a multiplayer notification outweighs all else, then an inactive tab
 * shows its icon's brand colour, and the rest take the system colour.
 */
import type { ReactElement } from "react";
import { adaptiveTerminalColorsTokens } from "../../kit/colors/adaptive-colors.ts";
import { icons } from "../../kit/icons/entity-icons.tsx";

interface TabIcon {
  /** The name of an icon, or an element that is already rendered. */
  type: string | ReactElement;
  isActive: boolean;
  hasMultiplayerNotification: boolean;
}

export function getTabIconColors({ type, isActive, hasMultiplayerNotification }: TabIcon) {
  const transparent = "transparent";
  if (hasMultiplayerNotification) {
    return {
      color: "var(--multiplayer-accent-color, var(--universal-informative))",
      background: transparent,
    };
  }
  // An element has no name to look up, and an unknown name gives undefined; both end with the
  // system colour.
  const brandColor = typeof type === "string" && !isActive ? icons[type]?.color : undefined;
  if (brandColor) return { color: "var(--white)", background: brandColor };
  return { color: adaptiveTerminalColorsTokens.systemIconColor.value, background: transparent };
}
