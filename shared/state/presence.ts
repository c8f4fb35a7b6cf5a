import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { ClientInfo } from "../cloud/realtime.ts";
import type { TeamInviteRecord, TeamMemberRecord } from "../cloud/team.ts";
import type { Avatar } from "./avatars.ts";
import type { RootState } from "./root-reducer.ts";

/** The user, a teammate or somebody who is invited; the background process builds these. */
export interface PresenceEntry {
  /** The user id. An invitation has none, and stands under its own id made negative. */
  id: number;
  username: string;
  userFullName: string;
  /** False for an invitation. */
  isMember: boolean;
  /** Some device of theirs is connected. */
  isActive: boolean;
}

export const initPresenceEffect = createRequest<
  void,
  { invites: TeamInviteRecord[]; members: TeamMemberRecord[]; avatars: Avatar[] }
>("INIT_PRESENCE_EFFECT");
export const updatePresenceEffect = createAction<PresenceEntry[]>("UPDATE_PRESENCE_EFFECT");
/** By client id. */
export const setActiveTeammatesForPresenceEffect = createAction<Record<string, ClientInfo>>(
  "SET_ACTIVE_TEAMMATES_FOR_PRESENCE_EFFECT",
);
export const joinPresenceEffectChannel = createAction<ClientInfo>("JOIN_PRESENCE_EFFECT_CHANNEL");
export const leavePresenceEffectChannel = createAction<ClientInfo>("LEAVE_PRESENCE_EFFECT_CHANNEL");
export const presence = createReducer<PresenceEntry[]>([], (builder) =>
  builder.addCase(updatePresenceEffect, (_, { payload }) => [...payload]).addCase(logout.success, () => []),
);

export const teamPresenceEffectSelector = (state: RootState) => state.presence;

export const isMember = (entry: PresenceEntry): boolean => entry.isMember;
export const isActiveTeamMember = (entry: PresenceEntry): boolean => entry.isMember && entry.isActive;
