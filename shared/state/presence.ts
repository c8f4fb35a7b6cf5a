import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { Avatar } from "./avatars.ts";
import type { RootState } from "./root-reducer.ts";

/** A teammate who is shown as present; the background process builds these. */
export type PresenceEntry = Record<string, unknown>;

export const initPresenceEffect = createRequest<
  void,
  { invites: unknown[]; members: unknown[]; avatars: Avatar[] },
  { message: string; code: string }
>("INIT_PRESENCE_EFFECT");
export const updatePresenceEffect = createAction<PresenceEntry[]>("UPDATE_PRESENCE_EFFECT");
export const setActiveTeammatesForPresenceEffect = createAction<unknown>(
  "SET_ACTIVE_TEAMMATES_FOR_PRESENCE_EFFECT",
);
export const joinPresenceEffectChannel = createAction<unknown>("JOIN_PRESENCE_EFFECT_CHANNEL");
export const leavePresenceEffectChannel = createAction<unknown>("LEAVE_PRESENCE_EFFECT_CHANNEL");
export const showPresenceEffect = createAction<unknown>("SHOW_PRESENCE_EFFECT");

export const presence = createReducer<PresenceEntry[]>([], (builder) =>
  builder.addCase(updatePresenceEffect, (_, { payload }) => [...payload]).addCase(logout.success, () => []),
);

export const teamPresenceEffectSelector = (state: RootState) => state.presence;
