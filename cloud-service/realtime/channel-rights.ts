import { presenceChannelName, teamChannelName } from "#shared/cloud/realtime.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Rights } from "../rights.ts";

/** The channels that the account may subscribe to, each with whether it may publish there. */
export function channelsOf(rights: Rights, account: Account): Map<string, { canPublish: boolean }> {
  const channels = new Map<string, { canPublish: boolean }>();
  const membership = rights.membership(account.id);
  if (!membership?.hasAccess || rights.lacksSecondFactor(account)) return channels;
  const { id, realtime_collaboration } = membership.team;
  channels.set(presenceChannelName(id), { canPublish: false });
  if (realtime_collaboration) channels.set(teamChannelName(id), { canPublish: true });
  return channels;
}
