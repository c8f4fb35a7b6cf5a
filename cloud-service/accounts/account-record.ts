import type { AccountRecord } from "#shared/cloud/records.ts";
import { keyloomSiteOf } from "../keyloom/public-profile.ts";
import type { Membership } from "../rights.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { Account } from "./accounts.ts";

/** The account with its team, its enterprise and how far its first steps have come. */
export function describeAccount(parts: ServiceParts, account: Account): AccountRecord {
  const membership = parts.rights.membership(account.id);
  const enterprise = parts.enterprises.of(account);
  const described = parts.accounts.describe(account);
  const authorized_features = { ...described.authorized_features, shell_assist: parts.shellAssist.hasModel };
  return {
    account: {
      ...described,
      authorized_features,
      team: membership !== undefined,
      is_access_declined: parts.teams.isDeclined(account),
      keyloom_site: keyloomSiteOf(parts),
    },
    team: membership ? describeTeam(parts, membership) : null,
    hasAccessToSharedData: membership?.hasAccess ?? false,
    enterprise: enterprise ? { id: enterprise.id, name: enterprise.name } : null,
    onboardings: membership?.isOwner ? [describeTeamSteps(parts, membership)] : [],
  };
}

function describeTeam({ accounts }: ServiceParts, { team, role, isOwner }: Membership) {
  return {
    id: team.id,
    name: team.name,
    role,
    is_owner: isOwner,
    owner_id: team.owner_id,
    owner: accounts.get(team.owner_id).known_email,
    two_factor_auth: Boolean(team.two_factor_auth),
    realtime_collaboration: Boolean(team.realtime_collaboration),
    feature_toggles: { encryption_schema: "v5" },
  };
}

function describeTeamSteps({ database }: ServiceParts, { team }: Membership) {
  const steps = database.get(
    `SELECT EXISTS (SELECT 1 FROM vaults JOIN records ON vault_id = vaults.id WHERE team_id = ?1) AS has_shared_data,
     EXISTS (SELECT 1 FROM invitations WHERE team_id = ?1)
       OR (SELECT count(*) FROM team_members WHERE team_id = ?1) > 1 AS has_invited_members`,
    team.id,
  )!;
  return {
    type: "team",
    steps: Object.entries(steps).map(([codename, value]) => ({ codename, value: Boolean(value) })),
  };
}
