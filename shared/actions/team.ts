import type {
  AccessAnswer,
  MemberRole,
  TeamInviteRecord,
  TeamMemberRecord,
  TeamSettings,
  VaultList,
} from "../cloud/team.ts";
import type { Failure } from "../failure.ts";
import type { Result } from "../result.ts";
import type { TeamMember } from "../state/team-members.ts";
import type { ResponseVault } from "../vaults/vault-record.ts";
import type { emailSignUp } from "./account.ts";
import { createRequest } from "./create-request.ts";

// A request that changes something is answered once profile, vaults and members in the state show the change.

export interface Invite {
  email: string;
  role: MemberRole;
}

/** The rows of an invitation form that are sent. */
export const getInvitesWithFilledEmails = <Row extends { email: string }>(rows: readonly Row[]): Row[] =>
  rows.filter(({ email }) => email.trim() !== "");

/** Somebody who got no invitation, while others did. */
export interface RefusedInvite {
  email: string;
  reason: string;
}

/** Of invitations and their outcomes, those that were refused. Throws the first failure when none has gone out. */
export function refusedInvites(
  invites: readonly Invite[],
  outcomes: readonly Result<unknown, unknown>[],
  reasonOf: (failure: unknown) => string,
): RefusedInvite[] {
  const refused = outcomes.flatMap((outcome, index) =>
    outcome.ok ? [] : { email: invites[index]!.email, error: outcome.error },
  );
  if (refused.length > 0 && refused.length === invites.length) throw refused[0]!.error;
  return refused.map(({ email, error }) => ({ email, reason: reasonOf(error) }));
}

/** For somebody who owns a team already, it leaves that as it is. */
export const createTeam = createRequest<{ teamName: string; force2fa?: boolean }>("CREATE_TEAM");
/** Without `createTeam`, name and setting go to the team that is there. Fails when no invitation of some has gone out. */
export const createTeamWithInvites = createRequest<
  { createTeam: boolean; teamName: string; force2fa: boolean; invites: Invite[] },
  RefusedInvite[]
>("CREATE_TEAM_WITH_INVITES");
export const signUpAndCreateTeam = createRequest<
  Parameters<typeof emailSignUp.request>[0] & { teamName: string }
>("SIGN_UP_AND_CREATE_TEAM");
export const modifyTeam = createRequest<TeamSettings>("MODIFY_TEAM");
export const leaveTeam = createRequest("LEAVE_TEAM");
/** The link works once, within a minute. */
export const getManageTeamLink = createRequest<void, { url: string }>("GET_MANAGE_TEAM_LINK");

export const getTeamMembersList = createRequest<void, TeamMemberRecord[]>("GET_TEAM_MEMBERS_LIST");
export const getTeamMemberStaleEncryptionList = createRequest<
  void,
  { objects: { email: string; user_id: number; full_name: string }[] }
>("GET_TEAM_MEMBER_STALE_ENCRYPTION_LIST");

export const getTeamInvitesList = createRequest<void, TeamInviteRecord[]>("GET_TEAM_INVITES_LIST");
export const inviteTeamMember = createRequest<Invite>("INVITE_TEAM_MEMBER");
export const resendTeamInvite = createRequest<{ id: number }>("RESEND_TEAM_INVITE");
export const generateInvitationLink = createRequest<
  { createTeam: false } | { createTeam: true; teamName: string },
  { url: string }
>("GENERATE_INVITATION_LINK");

/** These always succeed, with a result value. Its error's message is "Network error" when the service could not be reached. */
const vaultRequest = <Payload, Answer>(name: string) => createRequest<Payload, Result<Answer, Failure>>(name);

/** What the owner gives a waiting member. */
export interface AccessGrant {
  memberId: number;
  /** The member's role in the default vault. */
  defaultVault?: { role: MemberRole };
  /** Vaults that exist. */
  vaults: { id: number; role: MemberRole }[];
  /** Vaults to create; without a role the member gets no access. */
  newVaults?: { name: string; role?: MemberRole }[];
}

export const grantAccessToVaults = vaultRequest<AccessGrant, AccessAnswer>("GRANT_ACCESS_TO_VAULTS");
export const rejectAccessToVaults = vaultRequest<{ user_id: number }, AccessAnswer>(
  "REJECT_ACCESS_TO_VAULTS",
);

/** `vault` is the one that was saved (the first of several), unless the user has no part in it any more. */
export type ChangedVaults = VaultList & { vault?: ResponseVault };

export const createVaults = vaultRequest<
  { teamOwnerId: number; vaults: { vaultName: string; newVaultMembers: TeamMember[] }[] },
  ChangedVaults
>("CREATE_VAULTS");

export interface VaultUpdate {
  vaultId: number;
  vaultName: string;
  teamOwnerId: number;
  newVaultMembers: TeamMember[];
  /** As the form was opened with them, the team's owner among them. */
  originalVaultMembers: TeamMember[];
}

export const updateVault = vaultRequest<VaultUpdate, ChangedVaults>("UPDATE_VAULT");
export const deleteVault = vaultRequest<number, ChangedVaults>("DELETE_VAULT");

/** Turning a vault's session logs off deletes its recordings. */
export const updateVaultLogSettings = createRequest<{ vaultId: number | null; enabled: boolean }, void>(
  "UPDATE_VAULT_LOG_SETTINGS",
);
