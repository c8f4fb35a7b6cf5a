/*
 * Holds the table of the settings window's pages: their paths, tabs, conditions and code. The
 * exported list replaces each load function with a Content component that imports the page when it
 * is first used, so the window can start without the code of all its pages. Whenever a page's
 * import ends, well or badly, askForRecords is called. Other modules filter the list by isOffered
 * and look up paths in it with findScreen.
 */
import type { ComponentType } from "react";
import { bootData } from "#page-bridge/boot-data.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  hasTeamWithOwnerSelector,
  isTeamOwnerSelector,
  isTeamSelector,
  isUserAuthorizedSelector,
} from "#shared/state/user.ts";
import { FolderIcon, LogsIcon, PersonIcon, VaultsIcon } from "../app/navigation/navigation-icons.tsx";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import type { Icon } from "../kit/icons/create-icon.tsx";
import { KeyloomIcon } from "../kit/icons/interface-icons.tsx";
import { CollaborateIcon } from "../team/team-icons.ts";
import { PeopleIcon } from "../vaults/vault-icons.tsx";
import { askForRecords } from "./ask-for-records.ts";
import { PORTAL_PATH, portalPages } from "./portal/portal-pages.ts";
import { CodeIcon, FlaskIcon, KeyboardIcon, TerminalIcon } from "./settings-icons.tsx";

/**
 * The fallback when a requested page is unknown or not offered. Its entry must stay without
 * isOffered, or there could be no page left to fall back to.
 */
export const ACCOUNT_PATH = "/account";

interface ScreenDescription {
  /**
   * Compared as a whole and must be unique, because the search takes the first match.
   */
  path: string;
  /** Further paths that show the same page. */
  otherPaths?: string[];
  /** A page without a tab is only reached from other pages. */
  tab?: { title: string; icon: Icon };
  /** Whether the user has this page now; without it, everybody has. */
  isOffered?(state: RootState): boolean;
  /**
   * Gives the component itself and not the module, hence the step in each entry that picks out a
   * named export.
   */
  load(): Promise<ComponentType>;
}

/**
 * Depends on the data given at start and not on the store, so these pages do not come or go while
 * the window is open.
 */
const isForDevelopers = () => bootData.hasDeveloperTools;

/** In the order of the tabs: Account, Terminal, Shortcuts, SFTP, Logs, Keyloom, Vaults, the team's pages. */
const descriptions: ScreenDescription[] = [
  {
    path: ACCOUNT_PATH,
    tab: { title: "Account", icon: PersonIcon },
    load: async () => (await import("./account/account-page.tsx")).AccountPage,
  },
  {
    path: "/terminal",
    tab: { title: "Terminal", icon: TerminalIcon },
    load: async () => (await import("./terminal/terminal-settings-page.tsx")).TerminalSettingsPage,
  },
  {
    path: "/shortcuts",
    tab: { title: "Shortcuts", icon: KeyboardIcon },
    load: async () => (await import("./shortcuts/keyboard-shortcuts-page.tsx")).KeyboardShortcutsPage,
  },
  {
    path: "/sftp",
    tab: { title: "SFTP", icon: FolderIcon },
    load: async () => (await import("../sftp/settings/sftp-settings.tsx")).SftpSettings,
  },
  {
    path: "/logs",
    tab: { title: "Logs", icon: LogsIcon },
    isOffered: isUserAuthorizedSelector,
    // Leaving the account withdraws this page, and the window then moves to the account page if
    // this one was showing.
    load: async () => (await import("./logs/logs-settings.tsx")).LogsSettings,
  },

  {
    path: "/keyloom",
    otherPaths: ["/keyloom/setup"],
    tab: { title: "Keyloom", icon: KeyloomIcon },
    isOffered: isUserAuthorizedSelector,
    // Serves the setup path too, so going between the two paths keeps the same page mounted.
    load: async () => (await import("../keyloom/tab/keyloom-settings-tab.tsx")).KeyloomSettingsTab,
  },
  {
    path: "/vaults",
    tab: { title: "Vaults", icon: VaultsIcon },
    isOffered: hasTeamWithOwnerSelector,
    load: async () => (await import("../vaults/page/vaults-page.tsx")).Vaults,
  },
  {
    path: "/manage-team",
    tab: { title: "Team", icon: PeopleIcon },
    isOffered: isTeamOwnerSelector,
    load: async () => (await import("../team/settings/team-settings-page.tsx")).TeamSettingsPage,
  },
  {
    path: "/invite-people",
    tab: { title: "Invite People", icon: CollaborateIcon },
    // For signed-in users who have no team yet. Once they are in one, this tab goes away.
    isOffered: (state) => isUserAuthorizedSelector(state) && !isTeamSelector(state),
    load: async () => (await import("../team/settings/create-team.tsx")).CreateTeam,
  },

  {
    path: "/developer-tools",
    tab: { title: "Developer Tools", icon: CodeIcon },
    isOffered: isForDevelopers,
    load: async () => (await import("./developer/developer-tools-page.tsx")).DeveloperToolsPage,
  },
  {
    path: "/qa-helpers",
    tab: { title: "QA Helpers", icon: FlaskIcon },
    isOffered: isForDevelopers,
    load: async () => (await import("./developer/qa-helpers-page.tsx")).QaHelpersPage,
  },
  {
    path: `${PORTAL_PATH}main`,
    otherPaths: portalPages.map((page) => PORTAL_PATH + page),
    // One page serves each name in portalPages, for instance "/productboard/keywords
    // highlighting", and reads from the path which one was asked for. Adding a name there makes
    // its path valid here.
    load: async () => (await import("./portal/ideas-portal-page.tsx")).IdeasPortalPage,
  },
];

/** The pages of the settings window. */
export const settingsScreens = descriptions.map(({ load, ...screen }) => ({
  ...screen,
  Content: loadOnFirstUse(() => load().finally(askForRecords)),
}));

/**
 * Taken from the finished list, so it has Content and no load; callers cannot import a page past
 * the wrapper.
 */
type SettingsScreen = (typeof settingsScreens)[number];

/**
 * Matches exactly and not by prefix: "/keyloom/setup" is found through otherPaths, while
 * "/keyloom/other" gives undefined, as does a missing path.
 */
export const findScreen = (screens: SettingsScreen[], path: string | undefined) =>
  screens.find((screen) => screen.path === path || screen.otherPaths?.some((other) => other === path));
