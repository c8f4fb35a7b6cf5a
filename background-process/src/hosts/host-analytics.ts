import { analytics } from "#shared/actions/analytics.ts";
import { prepareCloudType } from "#shared/analytics/cloud.ts";
import { getIdentityCredentialKinds } from "#shared/analytics/credentials.ts";
import { Group, type GroupFields } from "#shared/records/group.ts";
import type { Host, HostFields } from "#shared/records/host.ts";

const vaultOf = ({ is_shared, encrypted_with }: HostFields | GroupFields) => ({
  isShared: is_shared,
  encryptedWith: encrypted_with,
});

export const hostDeleted = (host: HostFields) =>
  analytics("hostDeleted", { ...vaultOf(host), hostID: host.id ?? -1 });
export const groupDeleted = (group: GroupFields) =>
  analytics("groupDeleted", { ...vaultOf(group), id: group.id });

/** The events of a save: one for an identity that is new to the record, one for a cloud that is new to a group. */
export function eventsOfSave<Kind extends Host | Group>(saved: Kind, previous: Kind | null) {
  const events = [];
  const identity = (["ssh_config", "telnet_config"] as const)
    .filter(
      (key) => saved[key]?.identity && saved[key].identity.local_id !== previous?.[key]?.identity?.local_id,
    )
    .map((key) => saved[key]!.identity!)[0];
  if (identity) {
    const identitySource = saved instanceof Group ? "Group Settings" : "Host Settings";
    // Only the kinds of its credentials: the identity itself holds secrets.
    const properties = { ...vaultOf(saved), identitySource, identity: getIdentityCredentialKinds(identity) };
    events.push(analytics("identitySetOnEntity", properties));
  }
  const cloudType = saved instanceof Group ? saved.cloud_config?.cloudType : undefined;
  if (cloudType && cloudType !== (previous as Group | null)?.cloud_config?.cloudType) {
    events.push(analytics("cloudIntegrationAdded", { cloudIntegration: prepareCloudType(cloudType) }));
  }
  return events;
}
