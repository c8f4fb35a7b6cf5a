import { setUserProfile } from "#shared/actions/account.ts";
import type { AccountRecord } from "#shared/cloud/records.ts";
import type { SettingsCollection } from "../storage/local-tables/settings-collection.ts";

/** The last known profile, for starting while the service is unreachable. */
export function userProfileFromSettings(settings: SettingsCollection) {
  const { isTeam, isOwner, teamOwnerId, teamOwnerEmail } = settings.getDeprecatedUserTeamStatus();
  return setUserProfile({
    username: settings.getDeprecatedUserStr() ?? "",
    account: {
      user_id: settings.getDeprecatedUserId() ?? undefined,
      authorized_features: settings.getDeprecatedAuthorizedFeatures(),
      has_sso: settings.getDeprecatedUserHasSso() ?? false,
    },
    ...(isTeam && {
      team: {
        team_permissions: settings.getDeprecatedTeamPermissions(),
        is_owner: Boolean(isOwner),
        owner_id: teamOwnerId,
        owner: teamOwnerEmail,
      },
    }),
  });
}

/** Stores what the program needs to know about the account to start offline. */
export async function storeAccount(
  settings: SettingsCollection,
  { account, team }: AccountRecord,
): Promise<void> {
  await settings.setDeprecatedAuthorizedFeatures(account.authorized_features ?? {});
  await settings.setDeprecatedTeamPermissions(team?.team_permissions ?? []);
  await settings.setDeprecatedTeamInfo({ owner: team?.owner, owner_id: team?.owner_id });
  await settings.setDeprecatedUserHasSso(account.has_sso ?? false);
}
