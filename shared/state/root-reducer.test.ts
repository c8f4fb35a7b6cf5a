import assert from "node:assert/strict";
import { test } from "node:test";
import {
  changePassword,
  emailSignUp,
  login,
  logout,
  refreshUserProfile,
  type UserProfile,
} from "../actions/account.ts";
import type { Action } from "../actions/create-action.ts";
import { windowBlurred, windowCreated, windowDestroyed, windowFocused } from "../actions/windows.ts";
import { RequestError } from "../failure.ts";
import { settingsWindowId } from "../window-ids.ts";
import { updateAvatars } from "./avatars.ts";
import { criteriaWereUpdated, userInteractedWithSurvey } from "./customer-experience.ts";
import { getBookmarksMap, setLogFileStatusForItems, setSessionLogsStorageSize } from "./history.ts";
import { assembleAutocompleteSuggestions } from "./identity-suggestions.ts";
import { addLocalInAppMessage, markAsSeen } from "./in-app-messages.ts";
import { setLayout } from "./layout.ts";
import { hydrateMultiKey, setTeamMultiKeyFormOpen } from "./multi-key.ts";
import { fanOutPath, HOSTS_TAB_ID, homePathSelector, setPath } from "./navigation.ts";
import { setOnboardingAttributes, setTransitionToTeamStatus } from "./onboardings.ts";
import { updatePresenceEffect } from "./presence.ts";
import { type RootState, rootReducer } from "./root-reducer.ts";
import { addSnackNotification, removeSnackNotification, type SnackNotification } from "./snacks.ts";
import { addTabDuringSession } from "./stats.ts";
import { initSyncOptions, setVaultsSupported, sync } from "./sync.ts";
import { refreshTags } from "./tags-filter.ts";
import { changeTheme } from "./ui.ts";

const initialState = rootReducer(undefined, { type: "START" });
const after = (actions: Action[], state: RootState = initialState) => actions.reduce(rootReducer, state);

test("signing out clears the account's state, and only that", () => {
  const suggestion = { identity: {}, entities: [] } as never;
  const before = after([
    initSyncOptions({ lastSyncDate: new Date(5), syncKeysAndIdentities: true }),
    assembleAutocompleteSuggestions.success({ ssh: [suggestion], telnet: [], proxy: [] }, "1"),
    addSnackNotification({ id: "1", createdAt: new Date(), variant: "reconnect" }),
    updatePresenceEffect([{ id: 1, username: "ada", userFullName: "", isMember: true, isActive: true }]),
    getBookmarksMap.success({ 1: "secret of the customer" }, "1"),
    setLogFileStatusForItems({ 1: "available" }),
    setSessionLogsStorageSize(7),
    hydrateMultiKey({ private_key: "k" }),
    setTeamMultiKeyFormOpen(true),
    setTransitionToTeamStatus("pending_access"),
    setOnboardingAttributes([{ type: "team", steps: [] }]),
    addLocalInAppMessage.success({ id: 1, is_seen: false }, "1"),
    changeTheme({ theme: "dark" }),
    setLayout({ tab: "hosts", layout: "list" }),
    refreshTags([{ label: "a", canEdit: true }]),
    updateAvatars([{ id: 1, base64: "" }]),
  ]);
  const state = after([logout.success(undefined, "1")], before);

  const { identitySuggestions, snacks, presence, history, multiKey, onboardings } = initialState;
  assert.deepEqual(state, {
    ...before,
    ...{ identitySuggestions, snacks, presence, history, multiKey, onboardings },
    sync: { ...before.sync, lastSyncDate: null },
  });
});

test("a window's path and home are known to all until it closes", () => {
  const state = after([
    windowCreated(3),
    windowCreated(settingsWindowId),
    fanOutPath({ windowId: 3, path: "/snippets" }),
    fanOutPath({ windowId: 3, path: "/sftp" }),
    fanOutPath({ windowId: 4, path: "/tabs/terminals/7" }),
    setPath("/keychain"),
    setPath("/tabs/terminals/7"),
  ]);
  assert.deepEqual(state.navigation.global, [
    { windowId: 3, path: "/sftp", homePath: "/snippets" },
    { windowId: 4, path: "/tabs/terminals/7", homePath: HOSTS_TAB_ID },
  ]);
  assert.deepEqual(
    [state.navigation.localPath, state.navigation.homePath],
    ["/tabs/terminals/7", "/keychain"],
  );
  assert.equal(homePathSelector(after([windowDestroyed(3)], state), 3), HOSTS_TAB_ID);
});

test("account requests block the windows until each is answered", () => {
  const blockedBy = (...actions: Action[]) => after(actions).navigation.blockUiReferenceCount;
  const requests: Action[] = [
    login.request({ username: "", password: "", rememberPassword: false }),
    emailSignUp.request({ email: "", password: "" }),
  ];
  assert.equal(blockedBy(...requests), 2);
  assert.equal(blockedBy(...requests, login.failure(new RequestError(), "1")), 1);
  assert.equal(
    blockedBy(
      changePassword.request({ oldPassword: "", newPassword: "" }),
      changePassword.success(undefined, "1"),
    ),
    0,
  );
});

test("only a blur of the last focused window clears the focus", () => {
  const between = after([windowFocused(3), windowFocused(4), windowBlurred(3)]);
  assert.deepEqual(between.windows, { lastFocused: 4, isFocused: true });
  assert.deepEqual(after([windowBlurred(4)], between).windows, { lastFocused: 4, isFocused: false });
});

test("choosing a theme stops following the system", () => {
  const followed = after([changeTheme({ theme: "dark", selectedThemeValue: "auto" })]);
  assert.equal(followed.ui.selectedThemeValue, "auto");
  assert.equal(after([changeTheme({ theme: "dark" })], followed).ui.selectedThemeValue, "dark");
});

test("the survey stops after as many dismissals as it has reminders", () => {
  const answer = (action: "dismissed" | "rated") =>
    userInteractedWithSurvey({ action, interactedAt: new Date(1), appVersion: "1" });
  const allowed = criteriaWereUpdated({ allowedToShowDialog: true, numberOfReminders: 3 });
  const answered = (...actions: Action[]) => {
    const { interactionData, dismissCount } = after(actions).customerExperience;
    return [interactionData?.action, dismissCount];
  };
  const dismissed = answer("dismissed");
  assert.deepEqual(answered(dismissed), [undefined, 0]);
  assert.deepEqual(answered(allowed, dismissed, dismissed), ["dismissed", 2]);
  assert.deepEqual(answered(allowed, dismissed, dismissed, dismissed), ["dismissed-all-reminders", 0]);
  assert.deepEqual(answered(allowed, dismissed, answer("rated")), ["rated", 0]);
});

test("of a survey's answer, a log-out leaves only that there was one", () => {
  const fact = { action: "left-feedback", interactedAt: new Date(1), appVersion: "1" } as const;
  const answer = { ...fact, score: 3, comment: "Private", email: "ada@example.com" };
  const actions = [
    criteriaWereUpdated({ allowedToShowDialog: true }),
    userInteractedWithSurvey(answer),
    logout.success(undefined, "1"),
  ];
  assert.deepEqual(after(actions).customerExperience.interactionData, fact);
});

test("lists keep one entry for each id", () => {
  const createdAt = new Date();
  const notice = (id: string, message: string) =>
    ({ id, createdAt, variant: "message", message }) satisfies SnackNotification;
  const snacks = after([
    addSnackNotification(notice("1", "a")),
    addSnackNotification(notice("2", "a")),
    removeSnackNotification("1"),
    removeSnackNotification("3"),
  ]).snacks;
  assert.deepEqual(snacks, [notice("2", "a")]);

  const message = (id: number, title: string) =>
    addLocalInAppMessage.success({ id, title, is_seen: false }, "1");
  const { objects } = after([
    message(1, "a"),
    message(2, "a"),
    message(1, "b"),
    markAsSeen.success(1, "1"),
  ]).inAppMessages;
  assert.deepEqual(objects, [
    { id: 1, title: "b", is_seen: true },
    { id: 2, title: "a", is_seen: false },
  ]);
});

test("terminal tabs are counted for each window", () => {
  const tabs = (openedTabs: number) => addTabDuringSession({ windowId: 3, openedTabs });
  assert.deepEqual(after([tabs(3), tabs(2)]).stats.sessionTabs, {
    3: { totalTerminalTabs: 4, maxTerminalTabs: 3 },
  });
});

test("a failed check for vault support keeps sharing available", () => {
  const { isSharingPossible } = after([
    setVaultsSupported({ ok: true, value: false }),
    setVaultsSupported({ ok: false, error: new Error() }),
  ]).sync;
  assert.equal(isSharingPossible, true);
});

test("a successful sync ends, and a failed one keeps the last sync date", () => {
  const synced = after([sync.request("blocks-ui"), sync.success({ lastSyncDate: new Date(3) }, "1")]);
  assert.deepEqual([synced.sync.inProcess, synced.sync.lastSyncDate], ["no", new Date(3)]);
  const failed = after([sync.request("blocks-ui"), sync.failure(new RequestError(), "1")], synced);
  assert.deepEqual([failed.sync.inProcess, failed.sync.lastSyncDate], ["no", new Date(3)]);
});

test("a user who has left the team no longer waits for its vaults", () => {
  const waiting = after([setTransitionToTeamStatus("pending_access")]);
  const status = (account: UserProfile["account"]) =>
    after([refreshUserProfile.success({ account }, "1")], waiting).onboardings.teamMemberOnboarding;
  assert.deepEqual(status({ team: true }), { transitionToTeamStatus: "pending_access" });
  assert.deepEqual(status({}), { transitionToTeamStatus: "idle" });
});
