/*
 * Floats the terminal search field over a terminal while the window's search state says it has the
 * focus. Whether it is open lives in the store, not in the component: a selector bound to this
 * window shows it, and a dispatched close action ends it. A connection flow over the terminal
 * hides the field at once and also closes the search in the store.
 */
import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { closeTerminalSearch } from "#shared/state/terminals.ts";
import { isSearchFocusedSelector } from "#shared/state/terminals-selectors.ts";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { windowId } from "../base/window/window-identity.ts";
import { useSidePanelColors } from "../kit/colors/side-panel-colors.ts";
import type { TerminalColors } from "../kit/colors/terminal-theme-colors.tsx";
import { themeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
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

interface SearchOverlayProps {
  colorScheme: TerminalColors;
  /** A connection flow covers the terminal. */
  isCovered: boolean;
}

/** The search field over a terminal, shown for as long as it has the focus. */
export function SearchOverlay({ colorScheme, isCovered }: SearchOverlayProps) {
  const { classes, cx } = useStyles();
  const colors = useSidePanelColors();
  const isOpen = useSelectorWithWindowId(isSearchFocusedSelector);
  const dispatch = useDispatch();
  // Hidden behind the flow, the field would receive the password that is being typed.
  const isMisplaced = isOpen && isCovered;
  useEffect(() => {
    if (isMisplaced) dispatch(closeTerminalSearch(windowId()));
  }, [isMisplaced, dispatch]);
  // Effects run after rendering, so this check keeps the field out of the render in which a flow
  // first covers it. The hooks above have to stay ahead of this return.
  if (!isOpen || isCovered) return null;
  return (
    <div className={cx(colors, classes.overlay)}>
      <TerminalSearch colorScheme={colorScheme} />
    </div>
  );
}
