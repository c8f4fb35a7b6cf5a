import { z } from "zod";
import { listOf, serverId } from "./records.ts";

const vaultRole = z.enum(["Owner", "Editor", "Member"]);
/** What anybody but the team's owner can be. */
export const memberRole = z.enum(["Editor", "Member"]);
export type MemberRole = z.infer<typeof memberRole>;

/** Of a person, a team or a vault. */
export const shortName = z.string().trim().max(100, { error: "Use 100 characters at most." });
const name = shortName.min(1, { error: "This field is required." });
/** A vault's key, sealed for one person. */
export const sealedKey = z.base64().min(1).max(1000);
export const byId = z.object({ id: serverId });

export const teamSettings = z.object({
  name: name.optional(),
  two_factor_auth: z.boolean().optional(),
  realtime_collaboration: z.boolean().optional(),
});
export type TeamSettings = z.infer<typeof teamSettings>;
export const newTeam = teamSettings.extend({ name });

export const teamMember = z.object({
  id: serverId,
  user_id: serverId,
  email: z.string(),
  full_name: z.string(),
  /** In the default vault; for somebody who waits, the one that they were invited with. */
  role: vaultRole,
  is_access_granted: z.boolean(),
  latest_activity: z.string(),
  two_factor_auth: z.boolean(),
  has_key_pair: z.boolean(),
  has_avatar: z.boolean(),
});
export type TeamMemberRecord = z.infer<typeof teamMember>;

export const teamInvite = z.object({ id: serverId, email: z.string(), role: memberRole });
export type TeamInviteRecord = z.infer<typeof teamInvite>;

export const logSetting = z.object({ vault_id: serverId.nullable(), enabled: z.boolean() });
export const logSettingChange = logSetting.pick({ enabled: true });

/** Every vault that the asker takes part in. */
export const vaultList = z.object({
  vaults: z.array(
    z.object({
      id: serverId,
      name: z.string(),
      is_default: z.boolean(),
      encryption_key_id: serverId.nullable(),
      role: vaultRole.nullable(),
      pendingAccess: z.boolean().optional(),
    }),
  ),
  participants: z.array(
    z.object({
      id: serverId,
      vault_id: serverId,
      user_id: serverId,
      role: vaultRole,
      email: z.string(),
      full_name: z.string(),
    }),
  ),
  session_logs_settings: z.array(logSetting),
});
export type VaultList = z.infer<typeof vaultList>;

/** What granting and declining answer with. */
export const accessAnswer = vaultList.extend({ members_with_pending_grant_access: z.array(teamMember) });
export type AccessAnswer = z.infer<typeof accessAnswer>;

const participantKey = z.object({ encrypted_for: serverId, encrypted_key: sealedKey, role: vaultRole });
export type ParticipantKey = z.infer<typeof participantKey>;

export const newVaults = z.object({
  vaults: listOf(z.object({ name, create_participant_keys: listOf(participantKey) })),
});

export const vaultChange = byId.extend({
  vault: z
    .object({
      name: name.optional(),
      change_participants: listOf(byId.extend({ role: vaultRole })).optional(),
      create_participant_keys: listOf(participantKey).optional(),
      delete_participants: listOf(byId).optional(),
    })
    .optional(),
  session_logs_settings: logSettingChange.optional(),
});
export type VaultChange = z.infer<typeof vaultChange>;

/** The keys with which the owner lets a waiting member in. */
export const vaultAccess = z.object({
  user_id: serverId,
  default_vault: z.object({ role: memberRole.optional(), encrypted_key: sealedKey }),
  vaults: listOf(byId.extend({ encrypted_key: sealedKey, role: memberRole })),
  new_vaults: listOf(
    z.object({
      name,
      owner: z.object({ encrypted_key: sealedKey }),
      member: z.object({ role: memberRole, encrypted_key: sealedKey }).optional(),
    }),
  ).optional(),
});
export type VaultAccess = z.infer<typeof vaultAccess>;

/** A vault key in the user's own copy. */
export const vaultKeyRecord = z.object({
  /** The key's id, which records of the vault carry as `encrypted_with`. */
  original_key: serverId,
  vault: serverId,
  role: vaultRole,
  is_default: z.boolean(),
  encrypted_key: z.string(),
  /** The public key of the user who made this copy. */
  encrypted_with: z.object({ public_key: z.string() }),
});
export type VaultKeyRecord = z.infer<typeof vaultKeyRecord>;

export const publicTeamKeys = z.object({
  objects: z.array(z.object({ user_id: serverId, public_key: z.string(), has_team_key: z.boolean() })),
});

export const authorizedKeys = z.object({
  users: z.array(z.object({ id: serverId, email: z.string() })),
  devices: z.array(z.object({ id: serverId, user_id: serverId, name: z.string() })),
  public_keys: z.array(z.looseObject({ device_id: serverId })),
});
export type AuthorizedKeys = z.infer<typeof authorizedKeys>;
