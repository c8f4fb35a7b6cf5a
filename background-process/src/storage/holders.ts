import { sameVault } from "#shared/records/vault.ts";
import type { CollectionName } from "./collections.ts";
import { findLoginLink } from "./login-links.ts";
import { findUsers } from "./relations-in-force.ts";
import { subjectOf } from "./statements.ts";
import type { Collections } from "./sync-collection.ts";
import type { SyncModel } from "./sync-model.ts";

export type Relation = readonly [name: CollectionName, relation: string];

/** Through which an identity is used. */
export const identityUses: readonly Relation[] = [
  ["ssh_config_identities", "identity"],
  ["ssh_config_identities_shared", "identity"],
  ["telnet_config_identities", "identity"],
  ["telnet_config_identities_shared", "identity"],
  ["proxies", "identity"],
];

const holders: Partial<Record<CollectionName, readonly Relation[]>> = {
  ssh_configs: [
    ["hosts", "ssh_config"],
    ["groups", "ssh_config"],
  ],
  telnet_configs: [
    ["hosts", "telnet_config"],
    ["groups", "telnet_config"],
  ],
  proxies: [["ssh_configs", "proxycommand"]],
  identities: identityUses,
};

/**
 * The records by which users know this one: settings, links and logins that were typed in are parts of hosts and groups.
 * Any other record stands for itself.
 */
export function findHolders(collections: Collections, model: SyncModel): SyncModel[] {
  const { name } = model.collection;
  const subject = subjectOf(collections, model);
  if (subject) return isInForce(collections, model, subject) ? findHolders(collections, subject) : [];
  const above = model.attributes.is_visible ? undefined : holders[name];
  if (!above) return [model];
  return above.flatMap(([holder, relation]) =>
    findUsers(collections, holder, relation, model.attributes).flatMap((each) =>
      findHolders(collections, each),
    ),
  );
}

function isInForce(collections: Collections, statement: SyncModel, subject: SyncModel): boolean {
  if (!identityUses.some(([links]) => links === statement.collection.name))
    return sameVault(statement.attributes, subject.attributes);
  const key = subject.collection.name === "ssh_configs" ? "ssh_config" : "telnet_config";
  return findLoginLink(collections, key, subject.attributes) === statement;
}
