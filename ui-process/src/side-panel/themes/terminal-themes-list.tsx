/*
 * Shows the colour schemes as a list box and applies a choice made by click or arrow key. Both
 * ways end in the same function, which reports the choice, colours the active terminal of this
 * window and then hands the name to the scope hook for storing. The list keeps no selection of its
 * own: the active entry is derived from the store, so it moves once the dispatched scheme comes
 * back through the selector.
 */
import type { KeyboardEvent } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setTerminalColorscheme } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { globalColorSchemeName } from "#shared/state/terminal-settings.ts";
import { selectActiveTerminalColorSchemeName } from "#shared/state/terminals-selectors.ts";
import { themeUsagesSelector } from "#shared/state/theme-usages.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { defineStyles, mapSchemeToThemeData, type ThemeData, Typography } from "../../kit/index.ts";
import { innerFocusRing } from "../../kit/shared-rules.ts";
import { ThemeItem } from "../../terminal/themes/theme-item.tsx";
import { ThemeSuggest } from "../../terminal/themes/theme-suggest.tsx";
import { useWorkspaceAnalyticsProperties } from "../../workspaces/workspace-context.tsx";
import { PanelBar } from "../panel-parts.tsx";
import { useTerminalThemeScope } from "./use-terminal-theme-scope.ts";

/**
 * Computed once for the module. The order here is both the order on screen and the order in which
 * the arrow keys walk.
 */
const themes = Object.values(colorSchemes.getAllSchemeObjects()).map(mapSchemeToThemeData);
const steps: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

/**
 * Focus stays on the list, not on an entry, so the focus ring is drawn on the selected entry
 * through this nested rule.
 */
const useStyles = defineStyles()({
  title: { paddingLeft: 5 },
  scroller: { display: "grid", gap: 5, padding: 10, overflowY: "auto", scrollPadding: 10 },
  list: {
    display: "grid",
    gap: 2,
    minWidth: 0,
    outline: "none",
    "&:focus-visible [aria-selected=true]": innerFocusRing,
  },
});

/** All colour schemes. The chosen one colours the window's active terminal at once. */
export function TerminalThemesList({ colorScheme }: { colorScheme: ColorSchemeRecord }) {
  const { classes } = useStyles();
  const { dispatch, getState } = useStore<RootState>();
  const activeName = useSelectorWithWindowId(selectActiveTerminalColorSchemeName);
  const usages = useSelector(themeUsagesSelector);
  const workspaceProperties = useWorkspaceAnalyticsProperties();
  const { onThemeChange } = useTerminalThemeScope();

  // The global scheme name is read before anything is changed, so the event carries the one in
  // force until now. The terminal is coloured right away, while onThemeChange waits before
  // storing, so holding an arrow key previews schemes without saving each one.
  function choose({ schemeName, themeTitle }: ThemeData): void {
    dispatch(
      analytics("terminalThemeChanged", {
        terminalTheme: themeTitle,
        terminalThemeSource: "Terminal",
        globalTerminalTheme: globalColorSchemeName(getState()),
        ...workspaceProperties,
      }),
    );
    dispatch(setTerminalColorscheme({ windowId: windowId(), schemeName }));
    onThemeChange(schemeName);
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>): void {
    // Keys other than the two arrows have no step and pass through untouched, so Tab and the rest
    // keep their usual effect.
    const step = steps[event.key];
    if (!step) return;
    // Keeps the arrow key from scrolling the list as well, and from reaching handlers further up.
    event.preventDefault();
    event.stopPropagation();
    // Otherwise the entry that was clicked last would keep its focus ring.
    event.currentTarget.focus({ preventScroll: true });
    const index = themes.findIndex(({ schemeName }) => schemeName === activeName);
    // The length is added because % keeps the sign of a negative number. With 10 themes, up from
    // the first gives (0 - 1 + 10) % 10 = 9, the last, and down from the last gives (9 + 1 + 10) %
    // 10 = 0, the first.
    choose(themes[(index + step + themes.length) % themes.length]!);
  }

  // The list is a single tab stop. Entries compare their scheme name with the active one, and the
  // usage count is looked up by that same name.
  return (
    <>
      <PanelBar>
        <Typography component="h3" bold color="primary" className={classes.title}>
          Themes
        </Typography>
      </PanelBar>
      <div className={classes.scroller}>
        <div
          role="listbox"
          aria-label="Theme List"
          tabIndex={0}
          className={classes.list}
          onKeyDown={moveByKey}
        >
          {themes.map((theme) => (
            <ThemeItem
              key={theme.schemeName}
              theme={theme}
              isActive={theme.schemeName === activeName}
              usage={usages[theme.schemeName]}
              themeTextColor={colorScheme.foregroundColor}
              showCountOfUses
              enableAutoScroll
              onClick={() => choose(theme)}
            />
          ))}
        </div>
        <ThemeSuggest source="Terminal" />
      </div>
    </>
  );
}
