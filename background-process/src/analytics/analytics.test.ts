import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { setUserProfile } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { SurveyInteraction } from "#shared/state/customer-experience.ts";
import { updatePresenceEffect } from "#shared/state/presence.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { mapSurveyInteractionToFeedback } from "../messages/survey-answers.ts";
import type { AnalyticsClient } from "./analytics-client.ts";
import { buildConnectionAnalyticsProperties } from "./connection-events.ts";
import { watchAnalytics } from "./watch-analytics.ts";

const teamStatus = { isOwner: false, isTeam: true };
const host = {
  address: "10.0.0.1",
  label: "secret name",
  backspace: "legacy" as const,
  tags: ["a", "b"],
  group: { label: "g", ssh_config: { port: 2222 } },
  ssh_config: { identity: { username: "root", password: "secret" } },
};

test("connection events describe the set-up and contain no personal data", () => {
  const ssh = buildConnectionAnalyticsProperties({ type: "SSH", host, teamStatus, history: 0 });
  assert.partialDeepStrictEqual(ssh, {
    addressType: "IPv4",
    isSharedEntityOwner: "no",
    port: "inherited",
    username: "yes",
    credentials: ["Password"],
    parentGroup: "Root",
    label: "yes",
    backspace: "ctrl+h",
    numberOfTags: 2,
    history: 0,
  });
  assert.doesNotMatch(JSON.stringify(ssh), /secret|10\.0\.0\.1|root/);

  const telnet = buildConnectionAnalyticsProperties({ type: "Telnet", host, teamStatus });
  assert.deepEqual([telnet.addressType, telnet.username], ["IPv4", "no"]);
  const local = buildConnectionAnalyticsProperties({ type: "Local", host, teamStatus });
  assert.deepEqual([local.addressType, local.isSharedEntity], [undefined, "no"]);
});

test("events from all processes carry the system and user properties", async (t) => {
  const events: [name: string, properties: Record<string, unknown>][] = [];
  const users: string[] = [];
  const client: AnalyticsClient = {
    track: (name, properties) => void events.push([name, properties]),
    identify: (userId) => void users.push(userId),
    setGroup: (kind, id) => void users.push(`${kind} ${id}`),
    removeGroup: () => {},
    getUserProperty: () => undefined,
  };
  useTestEnvironment(t);
  const runner = createSagaMiddleware();
  const store = configureStore({
    reducer: rootReducer,
    middleware: (standard) => standard({ serializableCheck: false }).concat(runner),
  });
  const none = { hosts: 0, groups: 0, snippets: 0, snippetPackages: 0 };
  const counts = {
    ...none,
    hosts: 7,
    portForwardingRules: 0,
    knownHosts: 0,
    workspaceTemplates: 0,
    uniqueTags: 0,
    shared: none,
  };
  const facts = { counts, isSignedIn: true, vaults: [], isKeyloomSetUpCompleted: false };
  const people = [true, false].map((isActive, id) => ({
    id,
    username: "",
    userFullName: "",
    isMember: true,
    isActive,
  }));
  store.dispatch(updatePresenceEffect(people));
  runner.run(watchAnalytics, client, async () => facts);
  await new Promise(setImmediate);

  store.dispatch(analytics("connectionFailed", { type: "SSH", host, teamStatus }));
  store.dispatch({ type: "OTHER" });
  const profile = setUserProfile({ account: { user_id: 5, team: true }, team: { id: 9 } });
  store.dispatch(profile);
  await new Promise(setImmediate);
  store.dispatch(setUserProfile(structuredClone(profile.payload)));
  await new Promise(setImmediate);

  assert.deepEqual(
    events.map(([name]) => name),
    ["connectionFailed"],
  );
  const [, properties] = events[0]!;
  assert.partialDeepStrictEqual(properties, {
    systemHosts: 7,
    numberOfTeamMembersOnline: 1,
    failureReason: "Unknown Error",
    type: "SSH",
  });
  assert.ok(!("systemLastSyncDate" in properties));
  assert.deepEqual(users, ["5", "Team 9"]);
});

test("a survey answer is stored as a rating, and a dismissal is not stored", () => {
  const interactedAt = new Date("2026-01-02T03:04:05.678Z");
  const rating = { action: "rated", interacted_at: "2026-01-02T03:04:05" };
  const answer = { score: 4, comment: "", email: "a@b", interactedAt, appVersion: "1" };
  const cases: [SurveyInteraction["action"], feedback: object | undefined][] = [
    ["rated", { ...rating, score: 4 }],
    ["reviewed", { ...rating, score: 4 }],
    ["left-feedback", { ...rating, score: 4 }],
    ["rated-in-legacy-app-version", rating],
    ["dismissed", undefined],
    ["dismissed-all-reminders", undefined],
  ];
  for (const [action, toFeedback] of cases) {
    assert.deepEqual(mapSurveyInteractionToFeedback({ ...answer, action }), toFeedback);
  }
});
