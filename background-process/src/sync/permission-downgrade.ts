import { logger } from "#shared/logger/logger.ts";
import { PERSONAL_VAULT_TARGET_STATE, vaultKeyOf } from "#shared/records/vault.ts";
import type { VaultKeyMap } from "../encryption/vault-key-map.ts";
import type { CollectionName } from "../storage/collections.ts";
import type { Reference } from "../storage/reference.ts";
import type { Store } from "../storage/store.ts";
import type { StoredRow, SyncModel } from "../storage/sync-model.ts";

type Roles = VaultKeyMap<string> | null;

const editingRoles = ["Owner", "Editor"];
const viewingRoles = [...editingRoles, "Member"];

/** A record that was just created for the default vault may not have that vault's key id yet. */
const roleIn = (roles: Roles, row: StoredRow) => roles?.get(vaultKeyOf(row)!) ?? "";
const canView = (roles: Roles, row: StoredRow) => viewingRoles.includes(roleIn(roles, row));
const canEdit = (roles: Roles, row: StoredRow) => editingRoles.includes(roleIn(roles, row));

const isNewInTeam = ({ status, ...row }: StoredRow) => status === "CREATE_FAILED" && vaultKeyOf(row) !== null;

const placeRelations = { groups: "parent_group", hosts: "group", snippets: "package" } as const;
const sharedLinks = {
  ssh_config_identities_shared: "ssh_config",
  telnet_config_identities_shared: "telnet_config",
} as const;

/**
 * Changes that the user made to a team vault before their role was lowered would be refused with every push. They
 * are dropped, or turned into something that the new role allows.
 */
export function fixAfterPermissionDowngrade(store: Store, roles: Roles): void {
  const { collections, database } = store;
  database.transaction(() => {
    for (const collection of store.cs) {
      if (!collection.definition.nameOfSetInSync) continue;
      const isUnseen = ({ attributes }: SyncModel) => isNewInTeam(attributes) && !canView(roles, attributes);
      collection.hardDestroy([...collection.delayedModels.filter(isUnseen)]);
    }
    for (const [name, relation] of Object.entries(placeRelations)) {
      const collection = collections[name as keyof typeof placeRelations];
      const targets = collections[relation === "package" ? "snippets_packages" : "groups"];
      for (const model of [...collection.delayedModels]) {
        const { attributes } = model;
        const place = attributes[relation] as Reference | null | undefined;
        if (!place || !isNewInTeam(attributes) || canEdit(roles, attributes)) continue;
        if (targets.findById(place)?.attributes.status !== "CREATE_FAILED") {
          collection.save(model, { [relation]: null });
        }
      }
    }
    cleanUpSharedLinks(store, roles);
  });
}

/** Credentials that were only shared through such a link become the user's own again. */
function cleanUpSharedLinks(store: Store, roles: Roles): void {
  const { identities } = store.collections;
  const labels = new Map<SyncModel, string>();
  const found = new Set<SyncModel>();
  let removedConfigIdentities = 0;
  for (const [name, relation] of Object.entries(sharedLinks)) {
    const collection = store.collections[name as CollectionName];
    const links = collection.delayedModels
      .filter(({ attributes }) => isNewInTeam(attributes) && !canEdit(roles, attributes))
      .toArray();
    for (const { attributes } of links) {
      const identity = identities.findById(attributes.identity as Reference);
      if (!identity) continue;
      found.add(identity);
      const label = findOwnerLabel(store, relation, attributes[relation] as Reference);
      if (label) labels.set(identity, label);
    }
    removedConfigIdentities += links.length;
    collection.hardDestroy(links);
  }
  if (removedConfigIdentities === 0) return;

  const orphans = [...found].filter((identity) => isOrphan(store, identity));
  for (const identity of orphans) {
    const { local_id, status, username, password, label } = identity.attributes;
    const owner = labels.get(identity);
    const named = owner ? identities.seal({ label: `Identity for ${owner}` }, "set/local") : { label };
    const row = {
      local_id,
      status,
      username,
      password,
      ...named,
      is_visible: true,
      ...PERSONAL_VAULT_TARGET_STATE,
    };
    identities.write(row, identity);
  }
  const error = new Error("Permission-based config identity cleanup performed");
  logger.exception("Cleaned up invalid shared config identities with insufficient permissions", error, {
    extra: { removedConfigIdentities, transformedInvisibleIdentities: orphans.length },
  });
}

function isOrphan({ collections }: Store, { attributes }: SyncModel): boolean {
  const links = [
    "ssh_config_identities",
    "ssh_config_identities_shared",
    "telnet_config_identities",
    "telnet_config_identities_shared",
  ] as const;
  return (
    attributes.is_visible === false &&
    attributes.status === "CREATE_FAILED" &&
    links.every((name) => collections[name].findReferring("identity", attributes).length === 0)
  );
}

/** Prefers a group's label to that of one of its hosts. */
function findOwnerLabel({ collections }: Store, relation: string, config: Reference): string | undefined {
  for (const name of ["groups", "hosts"] as const) {
    const [owner] = collections[name].findReferring(relation, config);
    if (!owner) continue;
    const { label, address } = collections[name].show(owner.attributes);
    return String(label || address || "");
  }
  return undefined;
}
