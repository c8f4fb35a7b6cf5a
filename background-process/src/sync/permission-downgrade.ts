import { logger } from "#shared/logger/logger.ts";
import { placeRelations } from "#shared/records/relations.ts";
import { PERSONAL_VAULT_TARGET_STATE, vaultKeyOf } from "#shared/records/vault.ts";
import type { SyncModel } from "../storage/collections/sync-model.ts";
import { canEdit, canView, isOlderThanRun, type RunRights } from "../storage/merging/vault-rights.ts";
import type { Reference } from "../storage/relations/reference.ts";
import { subjectOf } from "../storage/relations/statements.ts";
import {
  type CollectionName,
  relationsOf,
  syncedCollectionNames,
} from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";

const sharedLinks: Partial<Record<CollectionName, [relation: string, personal: CollectionName]>> = {
  ssh_config_identities_shared: ["ssh_config", "ssh_config_identities"],
  telnet_config_identities_shared: ["telnet_config", "telnet_config_identities"],
};

const isSharedLink = ({ collection }: SyncModel) => collection.name in sharedLinks;

/** What the service has lost with its vault stays as it is: nobody has taken the vault from the user. */
const isRefused = (run: RunRights, model: SyncModel): boolean =>
  model.attributes.status === "CREATE_FAILED" &&
  !model.attributes.edit?.isLost &&
  !canEdit(run, model.attributes) &&
  isOlderThanRun(run, model);

/** Whether the next push would drop records, because the user cannot view their vault any more. */
export const wouldDropRecords = ({ collections }: Store, run: RunRights): boolean =>
  syncedCollectionNames.some((name) =>
    collections[name].delayedModels.some((model) => isRefused(run, model) && !canView(run, model.attributes)),
  );

/**
 * Records that the user made for a team vault before their role was lowered would be refused with every push. What
 * came from the personal vault returns there. The others are dropped where the user cannot view the vault any more, and
 * become personal where they can.
 */
export function fixAfterPermissionDowngrade(store: Store, run: RunRights): void {
  const collections = syncedCollectionNames.map((name) => store.collections[name]);
  const refused = collections.flatMap(({ delayedModels }) => [
    ...delayedModels.filter((model) => isRefused(run, model)),
  ]);
  const returning = findReturning(store, refused);
  const others = refused.filter((model) => !returning.has(model));
  const { dropped = [], viewOnly = [] } = Object.groupBy(others, ({ attributes }) =>
    canView(run, attributes) ? "viewOnly" : "dropped",
  );
  store.database.transaction(() => {
    for (const link of refused.filter(isSharedLink)) leavePersonalLink(store, link, returning);
    for (const model of returning) {
      if (isSharedLink(model) || isAboutTeamRecord(store, model)) model.collection.hardDestroy([model]);
      else returnHome(store, model, returning);
    }
    for (const model of dropped) model.collection.hardDestroy([model]);
    for (const model of viewOnly) moveToRoot(store, model);
    cleanUpSharedLinks(store, viewOnly.filter(isSharedLink));
    for (const model of viewOnly.filter((each) => !isSharedLink(each))) {
      // Settings that stay the team's take no personal chain.
      if (subjectOf(store.collections, model)?.hasRemoteId()) model.collection.hardDestroy([model]);
      else makePersonal(model);
    }
    for (const { unanswered } of collections) {
      const refused = unanswered.deleted.filter((row) => !canEdit(run, row));
      unanswered.forget(refused.map(({ local_id }) => local_id));
    }
  });
}

/** The records that were personal before the user moved them, with the links and certificates that go with them. */
function findReturning({ collections }: Store, refused: readonly SyncModel[]): Set<SyncModel> {
  const returning = new Set(refused.filter(({ attributes }) => attributes.edit?.wasPersonal));
  const known = new Set(refused);
  const takeAlong = (owner: SyncModel, relation: string) => {
    const into = relationsOf[owner.collection.name][relation];
    const part = into && collections[into].findById(owner.attributes[relation] as Reference | null);
    if (part && known.has(part)) returning.add(part);
  };
  // A host that was copied for the move has settings and a login of its own.
  for (const owner of [...returning])
    for (const part of ["ssh_config", "telnet_config"]) takeAlong(owner, part);
  for (const model of refused) {
    const { name, definition } = model.collection;
    const owners = (definition.neededRelations ?? []).map((relation) =>
      collections[relationsOf[name][relation]!].findById(model.attributes[relation] as Reference),
    );
    if (!owners.some((owner) => owner && returning.has(owner))) continue;
    returning.add(model);
    if (isSharedLink(model)) takeAlong(model, "identity");
  }
  return returning;
}

/**
 * Whether the record only says something about one that the service has in a team's vault, such as where a snippet runs.
 * That vault would draw it back with every sync.
 */
function isAboutTeamRecord({ collections }: Store, model: SyncModel): boolean {
  const subject = subjectOf(collections, model);
  return subject !== undefined && !subject.isDelayed() && vaultKeyOf(subject.attributes) !== null;
}

function returnHome(store: Store, model: SyncModel, returning: ReadonlySet<SyncModel>): void {
  const { tagsRepository: tags } = store;
  const place = placeOf(store, model);
  if (place?.target && !returning.has(place.target)) model.collection.save(model, { [place.relation]: null });
  const tag = model.collection.name === "taghosts" && tags.get(model.attributes.tag as Reference);
  if (tag) {
    const own = tags.getOrCreateTag(tag.label as string, PERSONAL_VAULT_TARGET_STATE);
    model.collection.save(model, { tag: own });
  }
  makePersonal(model);
}

/**
 * When the service refuses a host's move, its settings and identity come back as they were, but not their link. The same
 * goes for new ones that return.
 */
function leavePersonalLink(
  { collections }: Store,
  { collection, attributes }: SyncModel,
  returning: ReadonlySet<SyncModel>,
): void {
  const [relation, name] = sharedLinks[collection.name]!;
  const { identity, [relation]: config } = attributes;
  const login = collections.identities.findById(identity as Reference);
  const isKept = login && (login.hasRemoteId() || returning.has(login));
  if (!isKept || !config || collections[name].findReferring(relation, config).length > 0) return;
  collections[name].save(undefined, { [relation]: config, identity, ...PERSONAL_VAULT_TARGET_STATE });
}

/** A group or package that is new too stays around the record. */
function moveToRoot(store: Store, model: SyncModel): void {
  const place = placeOf(store, model);
  if (place && place.target?.attributes.status !== "CREATE_FAILED")
    model.collection.save(model, { [place.relation]: null });
}

/** The group or package in which the record lies. It may not be on this device. */
function placeOf({ collections }: Store, { collection, attributes }: SyncModel) {
  const relation = placeRelations[collection.definition.nameOfSetInSync!];
  const reference = relation && (attributes[relation] as Reference | null | undefined);
  if (!reference) return undefined;
  return { relation, target: collections[relationsOf[collection.name][relation]!].findById(reference) };
}

function makePersonal(model: SyncModel): void {
  const mode = "credentials_mode" in model.attributes && { credentials_mode: null };
  model.collection.save(model, { ...PERSONAL_VAULT_TARGET_STATE, ...mode });
}

/** Credentials that were only shared through such a link become the user's own again. */
function cleanUpSharedLinks(store: Store, links: readonly SyncModel[]): void {
  if (links.length === 0) return;
  const { identities } = store.collections;
  const labels = new Map<SyncModel, string>();
  const found = new Set<SyncModel>();
  for (const link of links) {
    const { collection, attributes } = link;
    collection.hardDestroy([link]);
    const identity = identities.findById(attributes.identity as Reference);
    if (!identity) continue;
    found.add(identity);
    const [relation] = sharedLinks[collection.name]!;
    const label = findOwnerLabel(store, relation, attributes[relation] as Reference);
    if (label) labels.set(identity, label);
  }

  const orphans = [...found].filter((identity) => isOrphan(store, identity));
  for (const identity of orphans) {
    const { local_id, status, edit, username, password, label } = identity.attributes;
    const owner = labels.get(identity);
    const named = owner ? identities.seal({ label: `Identity for ${owner}` }, "set/local") : { label };
    const row = {
      local_id,
      status,
      edit,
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
    extra: { removedConfigIdentities: links.length, transformedInvisibleIdentities: orphans.length },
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
