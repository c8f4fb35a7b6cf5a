import { type CSSProperties, type ReactNode, type RefObject, useLayoutEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { adaptiveTerminalColorsTokens } from "../kit/colors/adaptive-colors.ts";
import { isLightColor, themeColors, useThemeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { mapSchemeToThemeData } from "../kit/colors/theme-data.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { whenTargetIsSelf } from "../kit/when-target-is-self.ts";
import { selectNewTabPosition } from "../tabs/new-tab-position.ts";
import { focusActiveTerminal } from "../tabs/tab-actions.ts";

const tint = (percent: number) =>
  `color-mix(in srgb, ${themeColors.uiColor} ${percent}%, ${themeColors.backgroundColor})`;

const useStyles = defineStyles()({
  layer: { position: "fixed", inset: 0, zIndex: 2000 },
  window: {
    "--palette-secondary": "var(--text-secondary)",
    "--palette-line": "var(--surface-additional-basic)",
    [adaptiveTerminalColorsTokens.systemIconColor.name]: "var(--palette-secondary)",
    position: "absolute",
    top: "20%",
    right: 0,
    left: 0,
    width: "min(600px, 100% - 40px)",
    margin: "0 auto",
    borderRadius: "var(--corner-radius-medium)",
    overflow: "hidden",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--palette-line), 0 12px 40px var(--palette-shadow, rgb(0 0 0 / 30%))",
    color: "var(--text-primary)",
    userSelect: "none",
  },
  // The palette lies exactly over the search field of the new-tab screen.
  overNewTab: { top: 86, width: "min(720px, 100% - 40px)" },
  terminal: {
    "--palette-secondary": themeColors.uiColor,
    "--palette-line": themeColors.uiColorA20,
    "--row-highlighted": themeColors.uiColorA20,
    [adaptiveTerminalColorsTokens.progressSpinnerColor.name]: themeColors.foregroundColor,
    background: tint(8),
    color: themeColors.foregroundColor,
    "& ::selection": { background: "var(--palette-selection)" },
  },
  lightTerminal: { "--palette-shadow": "rgb(0 0 0 / 15%)", background: tint(12) },
});

interface PaletteWindowProps {
  /** What keeps the focus for as long as the window is open. */
  input: RefObject<HTMLInputElement | null>;
  /** The scheme of the terminal under it, whose colours it takes. */
  scheme: ColorSchemeRecord | undefined;
  onClose: () => void;
  children: ReactNode;
}

/** A modal layer without a backdrop. */
export function PaletteWindow({ input, scheme, onClose, children }: PaletteWindowProps) {
  const { classes, cx } = useStyles();
  const { terminalColors } = useThemeColors(scheme);
  const isOverNewTab = useSelector(selectNewTabPosition) !== undefined;
  useKeptFocus(input);
  return (
    // biome-ignore lint/a11y: Escape closes it for the keyboard
    <div
      className={classes.layer}
      onMouseDown={(event) => event.target !== input.current && event.preventDefault()}
      onClick={whenTargetIsSelf(onClose)}
    >
      <div
        role="dialog"
        aria-modal
        aria-label="Command Palette"
        className={cx(
          terminalColors,
          classes.window,
          isOverNewTab && classes.overNewTab,
          scheme && classes.terminal,
          scheme && isLightColor(scheme.backgroundColor) && classes.lightTerminal,
        )}
        style={scheme && markColorsOf(scheme)}
      >
        {children}
      </div>
    </div>
  );
}

function markColorsOf(scheme: ColorSchemeRecord): CSSProperties {
  const { redColor, greenColor, yellowColor, selectionColor } = mapSchemeToThemeData(scheme);
  return {
    "--critical-mark-color": redColor,
    "--info-mark-color": greenColor,
    "--warning-mark-color": yellowColor,
    "--palette-selection": selectionColor,
  };
}

/** Afterwards the focus goes to whatever had it before, or has asked for it meanwhile. */
function useKeptFocus(input: RefObject<HTMLInputElement | null>): void {
  const dispatch = useDispatch();
  useLayoutEffect(() => {
    const field = input.current!;
    let waiting = document.activeElement as HTMLElement | null;
    field.focus();
    const takeBack = ({ target }: FocusEvent) => {
      if (target === field) return;
      waiting = target as HTMLElement;
      field.focus();
    };
    document.addEventListener("focusin", takeBack);
    return () => {
      document.removeEventListener("focusin", takeBack);
      // After the render that closes the palette, which may also bring another tab on screen.
      queueMicrotask(() => {
        if (document.activeElement === document.body) waiting?.focus();
        dispatch(focusActiveTerminal());
      });
    };
  }, [input, dispatch]);
}
