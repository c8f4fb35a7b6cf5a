import { type ReactElement, useContext, useRef, useState } from "react";
import { useSelector } from "react-redux";
import { getFormattedKeys } from "#shared/shortcuts/keys.ts";
import type { ShortcutScheme } from "#shared/shortcuts/scheme.ts";
import { shortcutsSchemeSelector } from "#shared/state/shortcuts.ts";
import { TitleWithKeys } from "../../base/shortcuts/key-caps.tsx";
import { themeColors, useTerminalThemeColorsContext } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Tooltip, type TooltipProps } from "../../kit/popups/tooltip.tsx";
import { TabListContext } from "./tab-list-context.ts";

/** "Vaults" and "SFTP" come before the window's own tabs. */
const STATIC_TAB_COUNT = 2;
/** The shortcut of this number leads to the last tab, however many there are. */
export const LAST_TAB_NUMBER = 9;

/** The number whose shortcut opens one of the window's own tabs, if any does. */
export function getTabShortcutIndex(index: number, tabCount: number): number | undefined {
  const number = STATIC_TAB_COUNT + index + 1;
  if (number < LAST_TAB_NUMBER) return number;
  return index === tabCount - 1 ? LAST_TAB_NUMBER : undefined;
}

const getTabShortcutKeys = (scheme: ShortcutScheme | undefined, number: number | undefined): string[] =>
  scheme && number ? getFormattedKeys(`${scheme.mod}+${number}`) : [];

interface TabTooltipProps {
  title?: string;
  shortcutIndex?: number;
  isDisabled: boolean;
  placement?: TooltipProps["placement"];
  children: ReactElement;
}

/** Shows a tab's title and the keys that open it. */
export function TabTooltip({ title, shortcutIndex, isDisabled, placement, children }: TabTooltipProps) {
  const keys = getTabShortcutKeys(useSelector(shortcutsSchemeSelector), shortcutIndex);
  const { terminalColors } = useTerminalThemeColorsContext();
  const isOverTerminal = useContext(TabListContext)?.themeColorsState === "terminal";
  const { classes, cx } = useStyles();
  const isShown = !isDisabled && (Boolean(title) || keys.length > 0);
  // Left to itself, the tooltip would remember a hover from while it was disabled, and open without the pointer later.
  const [isOpen, setOpen] = useState(false);
  if (isOpen && !isShown) setOpen(false);
  const tab = useRef<HTMLElement>(null);
  // A title editor that is removed sends no blur, so the opening that its focus began is never called off.
  const openIfWanted = () =>
    setOpen(Boolean(tab.current?.matches(":hover, :focus-visible, :has(:focus-visible)")));
  return (
    <Tooltip
      ref={tab}
      open={isOpen}
      onOpen={openIfWanted}
      onClose={() => setOpen(false)}
      describeChild
      disableInteractive
      placement={placement}
      tooltipClassName={cx(isOverTerminal && terminalColors, isOverTerminal && classes.overTerminal)}
      title={isShown && <TitleWithKeys title={title} keys={keys} />}
    >
      {children}
    </Tooltip>
  );
}

const useStyles = defineStyles()({
  overTerminal: {
    "--tooltip-color": `color-mix(in srgb, ${themeColors.uiColor} 20%, ${themeColors.backgroundColor})`,
    color: themeColors.foregroundColor,
  },
});
