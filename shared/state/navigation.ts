/*
 * Tracks which screen each window shows and whether the interface is blocked by an account
 * request. A window's own path is set with the local action `setPath`, while `fanOutPath` records
 * it with the window's id in `global`, where the other processes can read it. Both also remember
 * the last path that may serve as home, so a window can return there after its tabs close. Much of
 * the rest declares navigation commands that the reducer does not handle.
 */
import { createReducer } from "@reduxjs/toolkit";
import {
  changePassword,
  confirmEmail,
  deleteAccount,
  emailSignUp,
  login,
  ssoSignUp,
} from "../actions/account.ts";
import { createAction, createLocalAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import { windowCreated, windowDestroyed } from "../actions/windows.ts";
import { settingsWindowId } from "../window-ids.ts";
import type { RootState } from "./root-reducer.ts";

/**
 * The tab ids are paths at the same time, so they can be compared with the navigation state
 * directly.
 */
export const HOSTS_TAB_ID = "/hosts";
export const PF_TAB_ID = "/pf";
export const SFTP_TAB_ID = "/sftp";
export const SNIPPETS_TAB_ID = "/snippets";
export const KEYCHAIN_TAB_ID = "/keychain";
export const KNOWN_HOSTS_TAB_ID = "/knownhosts";
export const LOGS_TAB_ID = "/logs";
export const TABS_PATH = "/tabs";
export const TERMINAL_TABS_PATH = "/tabs/terminals/";

const DEFAULT_PATH = HOSTS_TAB_ID;

const screenNames: Record<string, string> = {
  [HOSTS_TAB_ID]: "Hosts",
  [PF_TAB_ID]: "Port Forwarding",
  [SFTP_TAB_ID]: "SFTP",
  [SNIPPETS_TAB_ID]: "Snippets",
  [KEYCHAIN_TAB_ID]: "Keychain",
  [KNOWN_HOSTS_TAB_ID]: "Known Hosts",
  [LOGS_TAB_ID]: "Logs",
};

/** A screen's name in analytics events. */
export const getVaultTabOnScreen = (path: string): string => screenNames[path] ?? "Hosts";

/** Whether a window may come back to this path when its tabs are closed. */
export const isPotentialHomePath = (path: string): boolean =>
  !path.includes(TABS_PATH) && !path.includes(SFTP_TAB_ID);

interface WindowPath {
  path: string;
  homePath: string;
  windowId: number;
}

interface NavigationState {
  /** The path of the window that holds this replica; other processes only see `global`. */
  localPath: string;
  /**
   * The last path that passed `isPotentialHomePath`; it stays put while a terminal tab or SFTP is
   * shown.
   */
  homePath: string;
  global: WindowPath[];
  /**
   * The number of blocking requests now running.
   */
  blockUiReferenceCount: number;
  forceUnblockUi: boolean;
}

export const setPath = createLocalAction<string>("SET_NAVIGATION_PATH");
export const fanOutPath = createAction<{ path: string; windowId: number }>("FAN_OUT_NAVIGATION_PATH");
export const toggleUiBlock = createAction("TOGGLE_UI_BLOCK");

export const openTab = createLocalAction<string>("OPEN_TAB");
/** The user closes a tab of this window. The tab's owner ends what runs in it and then removes the tab. */
export const closeTab = createLocalAction<string>("CLOSE_TAB");
export const openHostForm = createLocalAction<unknown>("OPEN_HOST_FORM");
export const openCreateNewGroupForm = createLocalAction<unknown>("OPEN_CREATE_NEW_GROUP_FORM");
/** Where a terminal is opened, and from where. */
interface OpenedFrom {
  windowId: number;
  connectionOrigin?: string;
  targetTabPosition?: number;
}

export const openLocalTerminal = createAction<OpenedFrom>("OPEN_LOCAL_TERMINAL");
export const openVaultsTab = createAction<{ windowId: number }>("OPEN_VAULTS_TAB");
export const openSftpTab = createAction<{ windowId: number }>("OPEN_SFTP_TAB");
export const openSerialConnection = createAction<{
  windowId: number;
  source?: string;
  targetTabPosition?: number;
}>("OPEN_SERIAL_CONNECTION");
export const openSettingsWindow = createAction<string | undefined>("OPEN_SETTINGS");
export const navigateSettings = createAction<string | undefined>("NAVIGATE_SETTINGS");
export const openKeychainAndEditMultikeyForm = createAction(
  "@MULTI_KEY/OPEN_KEYCHAIN_AND_EDIT_MULTIKEY_FORM",
);
/** The payload tells whether a user has logged in during the recovery. */
export const recoverFromDecryptionError = createAction<boolean>("RECOVER_FROM_DECRYPTION_ERROR");
/** Opens one of the vendor's web pages by its name. */
export const redirectTo = createAction<string>("REDIRECT_TO");

export const showOnboarding = createRequest<string, unknown>("SHOW_ONBOARDING");
export const showOnboardingInWindow = createRequest<{ targetWindowId: number; from: string }, unknown>(
  "SHOW_ONBOARDING_IN_WINDOW",
);
export const wasAppOpenedWithDeeplink = createRequest<void, boolean>("WAS_APP_OPENED_WITH_DEEPLINK");
export const requestPrimaryWindowForAnAction = createRequest<void, number | undefined>(
  "REQUEST_PRIMARY_WINDOW_FOR_AN_ACTION",
);

/** Requests during which the user must not go on working. */
const blockingRequests = [login, changePassword, confirmEmail, deleteAccount, emailSignUp, ssoSignUp];
/**
 * Collecting the types in sets lets one matcher serve all the requests, so a request added to the
 * list above blocks and unblocks without further changes.
 */
const blockingTypes = new Set(blockingRequests.map(({ request }) => request.type as string));
const unblockingTypes = new Set(
  blockingRequests.flatMap(({ success, failure }) => [success.type as string, failure.type]),
);

const initialState: NavigationState = {
  localPath: DEFAULT_PATH,
  homePath: DEFAULT_PATH,
  global: [],
  blockUiReferenceCount: 0,
  forceUnblockUi: false,
};

export const navigation = createReducer(initialState, (builder) =>
  builder
    .addCase(setPath, (state, { payload: path }) => {
      state.localPath = path;
      // Going from "/snippets" to "/tabs/terminals/7" changes `localPath` alone, and "/snippets"
      // remains the home.
      if (isPotentialHomePath(path)) state.homePath = path;
    })
    .addCase(fanOutPath, (state, { payload: { path, windowId } }) => {
      // For a path that cannot be home this is an empty object, so spreading it below leaves the
      // stored `homePath` alone, or the default for a new entry.
      const home = isPotentialHomePath(path) ? { homePath: path } : {};
      // A path may be reported for a window that has no entry, and one is then created.
      const entry = state.global.find((window) => window.windowId === windowId);
      if (entry) Object.assign(entry, { path, ...home });
      else state.global.push({ path, homePath: DEFAULT_PATH, windowId, ...home });
    })
    .addCase(windowCreated, (state, { payload: windowId }) => {
      // The settings window gets no entry when it is created, because it does not show these
      // screens.
      if (windowId === settingsWindowId) return;
      state.global.push({ path: DEFAULT_PATH, homePath: DEFAULT_PATH, windowId });
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      state.global = state.global.filter((window) => window.windowId !== windowId);
    })
    .addCase(toggleUiBlock, (state) => {
      // Flips the override only; the count goes on following the requests.
      state.forceUnblockUi = !state.forceUnblockUi;
    })
    .addMatcher(
      ({ type }) => blockingTypes.has(type),
      (state) => {
        // A count instead of a flag, because requests may overlap. Two started together bring it
        // to 2, and the end of the first leaves 1, so the block lasts until both are done.
        state.blockUiReferenceCount += 1;
      },
    )
    .addMatcher(
      ({ type }) => unblockingTypes.has(type),
      (state) => {
        // Success and failure both end a request, so a failed login releases its block too.
        state.blockUiReferenceCount -= 1;
      },
    ),
);

export const isTabPath = (path: string): boolean => path.startsWith(TABS_PATH);

/**
 * Refers to the window that holds this replica; for another window, look in `global`.
 */
export const currentPathSelector = (state: RootState) => state.navigation.localPath;

/** The screen to which a window goes back, as every process knows it. */
export const homePathSelector = (state: RootState, windowId: number): string =>
  state.navigation.global.find((window) => window.windowId === windowId)?.homePath ?? DEFAULT_PATH;
