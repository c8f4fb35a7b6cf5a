import { sameVault } from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import { findLoginLink } from "./login-links.ts";
import { identityUses, partRelations } from "./part-relations.ts";
import { findUsers } from "./relations-in-force.ts";
import { subjectOf } from "./statements.ts";

/**
 * The records by which users know this one: settings, links and logins that were typed in are parts of hosts and groups.
 * Any other record stands for itself.
 */
export function findHolders(collections: Collections, model: SyncModel): SyncModel[] {
  const { name } = model.collection;
  const subject = subjectOf(collections, model);
  if (subject)
    return isStatementInForce(collections, model, subject) ? findHolders(collections, subject) : [];
  const above = model.attributes.is_visible ? undefined : partRelations[name];
  if (!above) return [model];
  return above.flatMap(([holder, relation]) =>
    findUsers(collections, holder, relation, model.attributes).flatMap((each) =>
      findHolders(collections, each),
    ),
  );
}

function isStatementInForce(collections: Collections, statement: SyncModel, subject: SyncModel): boolean {
  if (!identityUses.some(([links]) => links === statement.collection.name))
    return sameVault(statement.attributes, subject.attributes);
  const key = subject.collection.name === "ssh_configs" ? "ssh_config" : "telnet_config";
  return findLoginLink(collections, key, subject.attributes) === statement;
}
