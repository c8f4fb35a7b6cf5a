import assert from "node:assert/strict";
import { test } from "node:test";
import { logout, refreshUserProfile, setUserDevices, setUserProfile } from "../actions/account.ts";
import type { Action } from "../actions/create-action.ts";
import { type RootState, rootReducer } from "./root-reducer.ts";
import {
  deviceNameSelector,
  isTeamMemberSelector,
  isUserUnauthorizedSelector,
  teamNameSelector,
  userFullNameSelector,
  usernameSelector,
} from "./user.ts";

const after = (...actions: Action[]): RootState =>
  actions.reduce<RootState>(rootReducer, rootReducer(undefined, { type: "START" }));

const profile = {
  account: { user_id: 7, email: "ada@example.com", full_name: "Ada", team: true },
  team: { id: 1, name: "Engines" },
};
const signIn = refreshUserProfile.success(profile, "1");
const device = { id: 3, name: "laptop", mobile_type: "Desktop", is_current: true };

test("a partial profile keeps the other fields of the same user, but none of another user", () => {
  const same = after(signIn, setUserDevices([device]), setUserProfile({ account: { user_id: 7 } }));
  assert.deepEqual(
    [usernameSelector, userFullNameSelector, teamNameSelector, deviceNameSelector].map((read) => read(same)),
    ["ada@example.com", "Ada", "Engines", "laptop"],
  );
  assert.equal(isTeamMemberSelector(same), true);

  const other = after(
    signIn,
    setUserDevices([device]),
    setUserProfile({ username: "bob@example.com", account: { user_id: 8 } }),
  );
  assert.deepEqual(
    [usernameSelector, userFullNameSelector, teamNameSelector, deviceNameSelector].map((read) => read(other)),
    ["bob@example.com", "", undefined, undefined],
  );

  const leftTeam = after(signIn, refreshUserProfile.success({ account: { user_id: 7, team: false } }, "2"));
  assert.equal(teamNameSelector(leftTeam), undefined);
});

test("signing out leaves no trace of the user", () => {
  const state = after(signIn, setUserDevices([device]), logout.success(undefined, "2"));
  assert.deepEqual(state.user, after().user);
  assert.equal(isUserUnauthorizedSelector(state), true);
});
