import { useMemo } from "react";
import { useDispatch, useSelector } from "react-redux";
import {
  currentPathSelector,
  isPotentialHomePath,
  openSettingsWindow,
  openTab,
  SFTP_TAB_ID,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { colorSchemeSelector } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { TerminalThemeColorsProvider } from "../../kit/colors/terminal-theme-colors.tsx";
import { cx } from "../../kit/define-styles.ts";
import { MainTabs } from "../../tabs/main-tabs.tsx";
import { TabStrip } from "../../tabs/tab-strip.tsx";
import { selectShownTerminal, selectThemeColorsState } from "../../tabs/theme-colors-state.ts";
import { SlidersIcon, VaultsIcon } from "../navigation/navigation-icons.tsx";
import { NavigationButton, NavigationPanel } from "../navigation/navigation-panel.tsx";
import { sftpScreen, VisitedScreens, vaultScreens } from "../navigation/screens.tsx";
import { useNavigationShortcuts } from "../navigation/use-navigation-shortcuts.ts";
import { StaticTab } from "../title-bar/static-tab.tsx";
import { SystemControls } from "../title-bar/system-buttons.tsx";
import { getSystemTopBarActions } from "../title-bar/system-top-bar-actions.ts";
import {
  useAdaptiveSystemTopBarColor,
  useSystemTopBarColorOverDialog,
} from "../title-bar/system-top-bar-colors.ts";
import { WindowFrame } from "./window-frame.tsx";

const screens = [...vaultScreens, sftpScreen];

/** The window in which the user works. */
export function PrimaryWindow() {
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  const isVaultShown = isPotentialHomePath(currentPath);
  const open = (path: string) => void dispatch(openTab(path));
  const themeColorsState = useSelector((state: RootState) => selectThemeColorsState(state, windowId()));
  const colorScheme = useSelector(
    (state: RootState) =>
      selectShownTerminal(state, windowId())?.colorScheme ?? colorSchemeSelector(state, "auto"),
  );
  useNavigationShortcuts();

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
      <WindowFrame themeColorsState={themeColorsState} titleRow={<TitleRow />} panel={panel}>
        <VisitedScreens screens={screens} path={currentPath} />
        <MainTabs />
      </WindowFrame>
    </TerminalThemeColorsProvider>
  );
}

/** The system draws the window's frame, so the only window control here is the menu. */
function TitleRow() {
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  const homePath = useSelector((state: RootState) => state.navigation.homePath);
  const colors = cx(useAdaptiveSystemTopBarColor(), useSystemTopBarColorOverDialog());
  const actions = useMemo(
    () => getSystemTopBarActions(dispatch).filter(({ actionType }) => actionType === "context-menu"),
    [dispatch],
  );
  const open = (path: string) => void dispatch(openTab(path));
  return (
    <>
      <SystemControls actions={actions} className={colors} />
      <StaticTab
        tabId={homePath}
        title="Vaults"
        icon={VaultsIcon}
        isSelected={isPotentialHomePath(currentPath)}
        onClick={open}
      />
      <StaticTab
        tabId={SFTP_TAB_ID}
        title={sftpScreen.title}
        icon={sftpScreen.icon}
        isSelected={currentPath === SFTP_TAB_ID}
        onClick={open}
      />
      <TabStrip />
    </>
  );
}
