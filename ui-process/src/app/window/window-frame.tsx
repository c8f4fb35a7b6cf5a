import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { BlockingCover } from "../../kit/window-parts/blocking-cover.tsx";
import { useAdaptiveTerminalColors } from "../../tabs/theme-colors-state.ts";
import { SnackbarController } from "../snacks/snackbar-controller.tsx";
import { TerminalTabsProvider } from "../title-bar/terminal-tabs-context.ts";
import { TitleBar } from "../title-bar/title-bar.tsx";

interface WindowFrameProps {
  /** What the window shows, which determines the frame's colours. */
  themeColorsState?: ThemeColorsState;
  /** The content of the top row. */
  titleRow: ReactNode;
  /** The left panel; without it the screen takes the whole width. */
  panel?: ReactNode;
  children: ReactNode;
}

const useStyles = defineStyles()({
  frame: {
    display: "flex",
    flexDirection: "column",
    height: "100%",
  },
  titleRow: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 5,
    height: "var(--horizontal-tabs-height)",
    // Aligns the menu button with the panel's icons, and keeps everything on whole pixels despite the odd height.
    padding: "1px 10px 0 13px",
  },
  // The row blends into the terminal below it.
  terminal: { background: themeColors.backgroundColor },
  connectionFlow: { background: "var(--cf-main-background)" },
  body: { display: "flex", flex: 1, minHeight: 0 },
  panel: { display: "flex" },
  /** Restores the theme's colours, because the frame around it is dark in both themes. */
  screen: {
    position: "relative",
    flex: 1,
    minWidth: 0,
    overflow: "hidden",
    background: "var(--entity-grid-background)",
    color: "var(--text-primary)",
  },
  besidePanel: { borderTopLeftRadius: "var(--corner-radius-large)" },
});

/** A window of the program: a row at the top, a panel at the left, and the screen that it shows. */
export function WindowFrame({ themeColorsState = "vaultTab", titleRow, panel, children }: WindowFrameProps) {
  const { classes, cx } = useStyles();
  const isDarkMode = useSelector(isDarkModeSelector);
  const colors = useAdaptiveTerminalColors({ isDarkMode, themeColorsState });
  const isOwnPage = themeColorsState === "vaultTab" || themeColorsState === "root";
  return (
    <TerminalTabsProvider value={{ themeColorsState, animatedConnected: false }}>
      <div className={classes.frame}>
        <TitleBar
          className={cx(
            colors,
            classes.titleRow,
            // The frame around the program's own pages is dark in both themes.
            isOwnPage ? "vellmar-dark-theme" : classes[themeColorsState],
          )}
        >
          {titleRow}
        </TitleBar>
        <div className={classes.body}>
          {panel && <div className={cx("vellmar-dark-theme", classes.panel)}>{panel}</div>}
          <main className={cx(classes.screen, Boolean(panel) && classes.besidePanel)}>{children}</main>
        </div>
      </div>
      <SnackbarController />
      <BlockingCover />
    </TerminalTabsProvider>
  );
}
