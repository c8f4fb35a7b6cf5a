import { isSearchFocusedSelector } from "#shared/state/terminals-selectors.ts";
import { useSidePanelColors } from "../kit/colors/side-panel-colors.ts";
import type { TerminalColors } from "../kit/colors/terminal-theme-colors.tsx";
import { themeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { useSelectorWithWindowId } from "../kit/window-parts/use-selector-with-window-id.ts";
import { TerminalSearch } from "../terminal/search/terminal-search.tsx";

const useStyles = defineStyles()({
  overlay: {
    position: "absolute",
    top: 8,
    right: 24,
    zIndex: 1,
    width: 320,
    maxWidth: "calc(100% - 48px)",
    borderRadius: "var(--corner-radius-medium)",
    background: themeColors.backgroundColor,
    boxShadow: "0 4px 16px rgb(0 0 0 / 30%)",
    animation: "kit-fade-in 100ms",
  },
});

/** Searches the terminal that it lies over, for as long as the search has the keyboard. */
export function SearchOverlay({ colorScheme, onScreen }: { colorScheme: TerminalColors; onScreen: boolean }) {
  const { classes, cx } = useStyles();
  const colors = useSidePanelColors();
  const isOpen = useSelectorWithWindowId(isSearchFocusedSelector);
  if (!onScreen || !isOpen) return null;
  return (
    <div className={cx(colors, classes.overlay)}>
      <TerminalSearch colorScheme={colorScheme} />
    </div>
  );
}
