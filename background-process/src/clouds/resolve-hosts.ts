import type { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { SyncModel } from "../storage/collections/sync-model.ts";
import type { RecordStore } from "../storage/record-store.ts";
import { findUsers } from "../storage/relations/relations-in-force.ts";
import type { CloudHost } from "./cloud-hosts.ts";

/** How many hosts a pull has made, changed and deleted. */
export interface ResolveResult {
  created: number;
  updated: number;
  deleted: number;
}

const cloudIdOf = (host: SyncModel) => host.get("cloud_instance_id") as string | null;

/** Makes the group's cloud hosts equal to the fetched ones, in one transaction. Other hosts of the group stay. */
export function resolveHosts(store: RecordStore, group: Group, hosts: readonly CloudHost[]) {
  return store.changeRecords((writer): ResolveResult => {
    const stored = findUsers(store.collections, "hosts", "group", group).filter(cloudIdOf);
    const storedById = new Map(stored.map((model) => [cloudIdOf(model), model]));
    // A machine can stand on two pages when the account changes between them.
    const fetchedById = new Map<string | null, CloudHost>(
      hosts.map((host) => [host.cloud_instance_id, host]),
    );
    const result = { created: 0, updated: 0, deleted: 0 };

    for (const [id, fetched] of fetchedById) {
      const model = storedById.get(id);
      if (model && !isDiffHost(fetched, model)) continue;
      const base = model ? store.getHost(model.attributes) : newHostFields(group);
      writer.setHost(new Host({ ...base, ...fetched, ssh_config: base?.ssh_config ?? {} }, group));
      result[model ? "updated" : "created"]++;
    }
    const gone = stored.filter((model) => !fetchedById.has(cloudIdOf(model)));
    if (gone.length > 0) writer.deleteHosts(gone.map(({ attributes }) => attributes));
    return { ...result, deleted: gone.length };
  });
}

const isDiffHost = ({ address, label }: CloudHost, stored: SyncModel) =>
  address !== stored.get("address") || label !== (stored.get("label") ?? "");

const newHostFields = (group: Group) => ({
  ...applyVaultConfig(group),
  credentials_mode: group.is_shared ? group.credentials_mode : null,
  ssh_config: null,
});
