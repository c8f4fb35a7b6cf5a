/*
 * Answers navigation actions with further actions until the window shows the right thing. Requests
 * to show something mostly end in openTab, whose handler sets the path and then activates or
 * clears the active tab; each setPath is in turn passed on together with this window's id. Closing
 * or removing the shown tab leads back to the same route with another path. The onboarding
 * workflow and the deep link handler share one object, through which the second can end the first.
 */
import { all, delay, put, select, takeEvery, takeLatest } from "typed-redux-saga";
import { logout, signedIn } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { openMultiplayerTerminal, openMultiplayerTerminalFromDeepLink } from "#shared/actions/deep-links.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { wasWelcomeFlowSeen } from "#shared/device-settings/welcome-flow.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { dialogsByNameSelector } from "#shared/state/dialogs.ts";
import { setTeamMultiKeyFormOpen } from "#shared/state/multi-key.ts";
import {
  closeTab,
  currentPathSelector,
  fanOutPath,
  HOSTS_TAB_ID,
  isTabPath,
  KEYCHAIN_TAB_ID,
  openKeychainAndEditMultikeyForm,
  openSftpTab,
  openTab,
  openVaultsTab,
  SFTP_TAB_ID,
  setPath,
  showOnboardingInWindow,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { openHostInSftp } from "#shared/state/sftp.ts";
import {
  activateTab,
  addNewTab,
  addTerminalTab,
  closestSiblingRight,
  removeTab,
  setActiveTabId,
} from "#shared/state/tabs.ts";
import { deactivateWindowTerminals } from "#shared/state/terminals.ts";
import { selectActiveTabId, selectTabByTerminalId, selectTabs } from "#shared/state/terminals-selectors.ts";
import { addTerminalToWorkspace } from "#shared/state/workspaces.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { type RunningOnboarding, serveOnboarding } from "./onboarding.ts";
import { primaryWindowAnalytics } from "./screen-analytics.ts";

/** How long a new tab gets to render before it is opened. */
const TAB_DRAWING_MS = 1;

/** Keeps a primary window's path, active tab and analytics events in step with navigation actions. */
export function* watchAppNavigation(): Workflow {
  // serveOnboarding puts its controller in here, and the deep link handler below aborts it.
  const onboarding: RunningOnboarding = {};

  yield* takeEvery(closeTab, ({ payload }) => handleCloseTab(payload));
  yield* takeEvery(removeTab, ({ payload }) => handleRemovedTab(payload));
  yield* takeEvery(openTab, ({ payload }) => handleOpenTab(payload));
  yield* takeEvery(setPath, ({ payload }) => handleLocalSetPath(payload));
  // The terminals close first, so that their recordings can still be sent.
  yield* takeEvery([logout.request.type, logout.success.type], navigateToLoggedOutState);
  yield* takeEvery(signedIn, function* ({ payload }): Workflow {
    // A remembered user has been at work since the start.
    if (!payload.isRestored) yield* navigateToHostsTab();
  });

  // Relayed actions reach every window, but each of these concerns only one.
  yield* takeEvery(addTerminalTab, function* ({ payload: { id, variant, terminal } }): Workflow {
    if (terminal.windowId !== windowId()) return;
    if (variant === "animated") yield* openAnimatedTab(id);
    else yield* put(openTab(id));
  });
  yield* takeEvery(addNewTab, function* ({ payload: tab }): Workflow {
    if (tab.windowId === windowId()) yield* openAnimatedTab(tab.id);
  });
  yield* takeEvery(addTerminalToWorkspace, function* ({ payload }): Workflow {
    const state: RootState = yield* select();
    // Reducers run before sagas see an action, so this state already includes the change. Where no
    // tab holds the target terminal, nothing opens.
    const tab = selectTabByTerminalId(state, payload.targetTerminalId);
    if (tab?.windowId === windowId()) yield* openAnimatedTab(tab.id);
  });
  yield* takeEvery(openVaultsTab, function* ({ payload }): Workflow {
    if (payload.windowId !== windowId()) return;
    const homePath = yield* select((state: RootState) => state.navigation.homePath);
    yield* put(openTab(homePath));
  });
  yield* takeEvery(openSftpTab, function* ({ payload }): Workflow {
    if (payload.windowId === windowId()) yield* put(openTab(SFTP_TAB_ID));
  });
  yield* takeEvery(openHostInSftp, function* (): Workflow {
    yield* put(openTab(SFTP_TAB_ID));
  });
  yield* takeEvery(openMultiplayerTerminalFromDeepLink, function* ({ payload }): Workflow {
    if (payload.windowId !== windowId()) return;
    // Following an invitation needs no account.
    if (!wasWelcomeFlowSeen()) onboarding.controller?.abort();
    yield* put(openMultiplayerTerminal.request(payload));
    yield* put(setAuthorized(true));
  });
  // The window id of this action is in its meta and not in its payload, so the handler takes the
  // whole action.
  yield* takeEvery(openKeychainAndEditMultikeyForm.type, function* ({ meta }: Action): Workflow {
    if (meta?.windowId !== windowId()) return;
    yield* put(openTab(KEYCHAIN_TAB_ID));
    yield* put(setTeamMultiKeyFormOpen(true));
  });
  // A newer request cancels the workflow that is still running, and its finally block then aborts
  // the controller of the earlier flow. The extra argument comes before the action in the call.
  yield* takeLatest(showOnboardingInWindow.request, serveOnboarding, onboarding);
}

/**
 * A path that is no tab, such as Hosts or SFTP, leaves the window without an active tab and with
 * its terminals deactivated.
 */
function* handleOpenTab(path: string): Workflow {
  yield* put(setPath(path));
  if (isTabPath(path)) {
    yield* put(activateTab(path));
  } else {
    yield* put(setActiveTabId(undefined));
    yield* put(deactivateWindowTerminals(windowId()));
  }
  // Only paths with an entry in the table are reported; Hosts, for one, has none.
  const event = primaryWindowAnalytics[path];
  if (event) yield* put(analytics(event));
}

/**
 * The payload of setPath is a bare path. This adds the window that it belongs to.
 */
export function* handleLocalSetPath(path: string): Workflow {
  yield* put(fanOutPath({ path, windowId: windowId() }));
}

/**
 * Closing a tab that is not shown does not move the window. Otherwise a sibling takes its place,
 * or Hosts if there is no sibling or no active tab.
 */
function* handleCloseTab(tabId: string): Workflow {
  const state: RootState = yield* select();
  if (!isTabPath(tabId) || tabId !== currentPathSelector(state)) return;
  const ids = selectTabs(state, windowId()).map(({ id }) => id);
  const next = selectActiveTabId(state, windowId()) && closestSiblingRight(ids, tabId);
  if (next) yield* handleOpenTab(next);
  else yield* put(openTab(HOSTS_TAB_ID));
}

/** The shown tab can be removed: by itself, or because it was already closing when the window switched to it. */
function* handleRemovedTab(tabId: string): Workflow {
  const state: RootState = yield* select();
  if (tabId === currentPathSelector(state)) {
    yield* put(openTab(selectActiveTabId(state, windowId()) ?? HOSTS_TAB_ID));
  }
}

/**
 * Runs at the request and again at the success of a logout, so it has to bear repetition: without
 * tabs, the last step does nothing. Hosts is opened before the tabs are closed, because
 * handleCloseTab moves the window on whenever the closed tab is the one shown.
 */
function* navigateToLoggedOutState(): Workflow {
  yield* put(deactivateWindowTerminals(windowId()));
  const tabs = yield* select((state: RootState) => selectTabs(state, windowId()));
  yield* put(openTab(HOSTS_TAB_ID));
  yield* all(tabs.map(({ id }) => put(closeTab(id))));
}

/** What the user has begun, in these dialogs or under them, continues after they have signed in. */
const dialogsThatKeepTheScreen = ["CreateAccountDialog", "FreeFeatures", "ShareAndInvite"] as const;

/**
 * Signing in leads to Hosts only from another screen of the program. An open terminal tab stays in
 * view, as does whatever lies under one of the dialogs listed above.
 */
function* navigateToHostsTab(): Workflow {
  const state: RootState = yield* select();
  const isDialogOpen = dialogsThatKeepTheScreen.some((name) => dialogsByNameSelector(state, name).length > 0);
  if (!isDialogOpen && !isTabPath(currentPathSelector(state))) yield* put(openTab(HOSTS_TAB_ID));
}

/**
 * Because of the delay, the tab opens in a later task than the one that handled the action which
 * added it.
 */
function* openAnimatedTab(tabId: string): Workflow {
  yield* delay(TAB_DRAWING_MS);
  yield* put(openTab(tabId));
}
