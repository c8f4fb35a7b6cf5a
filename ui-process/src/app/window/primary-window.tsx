/*
 * Draws the main window from the shared state: the current path picks the screen and decides
 * whether the side panel stands beside it, and the terminal on show determines the colours. Clicks
 * in the panel only dispatch actions, and the view changes once the new path comes back through
 * the selector. The tabs and the screens are both children of the same frame, and each gets what
 * it needs from here as props.
 */
import { useDispatch, useSelector } from "react-redux";
import {
  currentPathSelector,
  isPotentialHomePath,
  openSettingsWindow,
  openTab,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { colorSchemeSelector } from "#shared/state/terminals-selectors.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { CommandPaletteHost } from "../../command-palette/command-palette-host.tsx";
import { TerminalThemeColorsProvider } from "../../kit/colors/terminal-theme-colors.tsx";
import { SurveyHost } from "../../messages/survey/survey-host.tsx";
import { TabDragDropContext } from "../../tabs/drag/tab-drag-drop-context.tsx";
import { MainTabs } from "../../tabs/main-tabs.tsx";
import { selectShownTerminal, selectThemeColorsState } from "../../tabs/theme-colors-state.ts";
import { SlidersIcon } from "../navigation/navigation-icons.tsx";
import { NavigationButton, NavigationPanel } from "../navigation/navigation-panel.tsx";
import { sftpScreen, VisitedScreens, vaultScreens } from "../navigation/screens.tsx";
import { useFindKeys } from "../navigation/use-find-keys.ts";
import { useNavigationShortcuts } from "../navigation/use-navigation-shortcuts.ts";
import { TabBar } from "../title-bar/tab-bar.tsx";
import { useNoEarlyKeys } from "./use-no-early-keys.ts";
import { WindowFrame } from "./window-frame.tsx";

/**
 * The panel lists `vaultScreens` alone, so the SFTP screen is added here to be shown without an
 * entry there.
 */
const screens = [...vaultScreens, sftpScreen];
/**
 * Made once at module level, because a component created during a render would be a new type each
 * time, and React would remount it and lose its state.
 */
const NewTabScreen = loadOnFirstUse(
  async () => (await import("../../new-tab/new-tab-screen.tsx")).NewTabScreen,
);

/** The window in which the user works. */
export function PrimaryWindow() {
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  const isVaultShown = isPotentialHomePath(currentPath);
  const open = (path: string) => void dispatch(openTab(path));
  const themeColorsState = useSelector((state: RootState) => selectThemeColorsState(state, windowId()));
  // With no terminal on show, or one that names no scheme, `??` falls back to the scheme that the
  // state gives for "auto".
  const colorScheme = useSelector(
    (state: RootState) =>
      selectShownTerminal(state, windowId())?.colorScheme ?? colorSchemeSelector(state, "auto"),
  );
  useNavigationShortcuts();
  useFindKeys();
  useNoEarlyKeys();

  // Is `false` when the path is not a vault path; the frame then draws no panel and the screen
  // takes the whole width.
  const panel = isVaultShown && (
    <NavigationPanel
      label="Vaults"
      entries={vaultScreens}
      currentPath={currentPath}
      onSelect={open}
      footer={
        <NavigationButton
          title="Settings"
          icon={SlidersIcon}
          onClick={() => dispatch(openSettingsWindow())}
        />
      }
    />
  );
  return (
    <TerminalThemeColorsProvider colorScheme={colorScheme}>
      <TabDragDropContext>
        <WindowFrame themeColorsState={themeColorsState} titleRow={<TabBar />} panel={panel}>
          <VisitedScreens screens={screens} path={currentPath} />
          <MainTabs NewTabScreen={NewTabScreen} />
        </WindowFrame>
      </TabDragDropContext>
      <CommandPaletteHost />
      <SurveyHost />
    </TerminalThemeColorsProvider>
  );
}
