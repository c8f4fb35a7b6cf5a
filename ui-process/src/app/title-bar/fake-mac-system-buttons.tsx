/*
 * Draws three round placeholders where macOS has its window buttons, once for the main window and
 * once for windows that can only be closed. They take no clicks; on hover they turn transparent.
 * In the main window their look also follows the tabs context and the window's focus, while the
 * secondary version is fixed to the top left corner.
 */
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { currentTabIsTerminalInBlurredWindowSelector } from "../../base/window/window-focus-selectors.ts";
import { adaptiveTerminalColorsTokens } from "../../kit/colors/adaptive-colors.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { useTerminalTabsContext } from "./terminal-tabs-context.ts";

/**
 * The names serve as React keys and give the number of dots; the colour is the same for each.
 */
const defaultButtons = ["red", "yellow", "green"];
/**
 * "disabled" occurs twice, so the keys below add the position to stay unique.
 */
const closeOnlyButtons = ["red", "disabled", "disabled"];

const useStyles = defineStyles()({
  row: {
    display: "flex",
    gap: 8,
    padding: "0 12px",
    ".full-screen.mac &": { display: "none" },
  },
  inCorner: { position: "fixed", top: 19, left: 0, zIndex: 1 },
  button: {
    width: 12,
    height: 12,
    borderRadius: "var(--corner-radius-full)",
    background: adaptiveTerminalColorsTokens.macButtonBackground.value,
    // The system's own buttons show here while the pointer is over them.
    "&:hover, .full-screen &": { background: "transparent", borderColor: "transparent" },
  },
  animated: { transition: "background-color 0.4s" },
  bordered: { border: `1px solid ${themeColors.uiColorA20}` },
  blurred: { opacity: 0.3 },
});

/** Placeholders for the window buttons that macOS only shows while the pointer is over them. */
export function MainWindowFakeMacSystemButtons() {
  const { classes, cx } = useStyles();
  const { animatedConnected, themeColorsState } = useTerminalTabsContext();
  const isBlurred = useSelectorWithWindowId(currentTabIsTerminalInBlurredWindowSelector);
  // The border needs a terminal behind the dots, and the fading needs a blurred window as well.
  // Over other content, a blurred window leaves them at full opacity.
  const isOverTerminal = themeColorsState === "terminal";
  return (
    <div className={classes.row}>
      {defaultButtons.map((button) => (
        <span
          key={button}
          className={cx(
            classes.button,
            animatedConnected && classes.animated,
            isOverTerminal && classes.bordered,
            isOverTerminal && isBlurred && classes.blurred,
          )}
        />
      ))}
    </div>
  );
}

/** The same for windows that can only be closed. */
export function SecondaryWindowFakeMacSystemButtons() {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.row, classes.inCorner)}>
      {closeOnlyButtons.map((button, position) => (
        <span key={`${button}-${position}`} className={classes.button} />
      ))}
    </div>
  );
}
