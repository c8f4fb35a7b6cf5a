/*
 * Connects the operations of teams, invitations, keys and vaults to the parts of the service that
 * carry them out. Each handler takes the request and the session and hands the session's account
 * on, so that the parts can decide what it may do; a right is checked here only for the upload of
 * a default key. Operations that change vaults or access first make the change and then answer
 * with a newly read list.
 */
import type { Account } from "../accounts/accounts.ts";
import { forbidden } from "../rights.ts";
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";
import { makeManagementLink } from "./management-page.ts";

/** What the service does for the operations of teams, their vaults and their keys. */
export function makeTeamHandlers(parts: ServiceParts) {
  const { teams, teammates, invitations, vaults, participants } = parts;
  // Must be called after the change, so that a member who was just granted or declined is no
  // longer listed as pending.
  const accessAnswer = (owner: Account) => ({
    ...vaults.list(owner),
    members_with_pending_grant_access: teammates.list(owner).filter((member) => !member.is_access_granted),
  });

  // `satisfies` types the parameters and checks the answers against `Handlers`, but keeps the
  // exact set of operations visible to the caller.
  return {
    createTeam: (settings, { account }) => ({ id: teams.create(account, settings).team.id }),
    // `void` drops whatever the part returns, so nothing of it gets into the answer.
    modifyTeam: (settings, { account }) => void teams.modify(account, settings),
    leaveTeam: (_, { account }) => teams.leave(account),
    getTeamMembers: (_, { account }) => ({ results: teammates.list(account) }),
    getTeamMemberStaleEncryption: (_, { account }) => ({ objects: teammates.listStale(account) }),
    getUserAvatar: ({ id }, { account }) => teammates.avatar(account, id),
    getAuthorizedKeys: (_, { account }) => teammates.authorizedKeys(account),
    getManagementLink: (_, session) => ({ url: makeManagementLink(parts, session) }),

    getTeamInvites: (_, { account }) => ({ results: invitations.list(account) }),
    inviteTeamMember: ({ email, role }, { account }) => invitations.invite(account, email, role),
    resendTeamInvite: ({ id }, { account }) => invitations.resend(account, id),
    generateInvitationLink: (_, { account }) => ({ url: invitations.makeTeamLink(account) }),

    getPublicTeamKeys: ({ user_id }, { account }) => ({ objects: teammates.publicKeys(account, user_id) }),
    getVaultKeys: (_, { account }) => participants.keysOf(account.id),
    uploadTeamEncryptionKey({ encrypted_for, encrypted_key }, { account }) {
      // A default key can be set only by the user it is sealed for. This is checked before
      // anything is stored.
      if (encrypted_for !== account.id) throw forbidden();
      return vaults.setDefaultKey(account, encrypted_key);
    },
    grantAccessToVaults(access, { account }) {
      vaults.grant(account, access);
      return accessAnswer(account);
    },
    rejectAccessToVaults({ user_id }, { account }) {
      teams.decline(account, user_id);
      return accessAnswer(account);
    },

    getAllVaults: (_, { account }) => vaults.list(account),
    createVaults(body, { account }) {
      vaults.create(account, body.vaults);
      return vaults.list(account);
    },
    updateVault(change, { account }) {
      // If the update throws, no list is sent and the caller gets the error instead.
      vaults.update(account, change);
      return vaults.list(account);
    },
    deleteVault({ id }, { account }) {
      vaults.delete(account, id);
      return vaults.list(account);
    },
    getPersonalVaultLogSettings: (_, { account }) => ({
      session_logs_settings: vaults.personalLogSetting(account),
    }),
    updatePersonalVault({ session_logs_settings }, { account }) {
      vaults.setPersonalLogSetting(account, session_logs_settings.enabled);
      return vaults.list(account);
    },
  } satisfies Partial<Handlers>;
}
