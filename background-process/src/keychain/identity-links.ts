import type { LinkedEntityReference } from "#shared/actions/entities.ts";
import { SafeToLogError } from "#shared/errors.ts";
import type { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import type { RecordWriter } from "../storage/record-writer.ts";
import type { Reference } from "../storage/relations/reference.ts";
import type { Store } from "../storage/store.ts";

type Owner = Host | Group;

// Both functions read the stored records and change nothing but the identity: the window's copies may be stale.

/** Gives the identity to the named settings of every host and group, in one transaction. */
export function linkToIdentity(
  store: Store,
  reference: Reference,
  entries: readonly { entity: LinkedEntityReference; path?: "ssh" | "telnet" }[],
): Promise<Identity> {
  return store.changeRecords((writer) => {
    const identity = readIdentity(store, reference);
    for (const { entity, path } of entries) {
      const owner = readOwner(store, entity);
      const settings = path && owner?.[`${path}_config`];
      if (!owner || !settings) continue;
      settings.identity = identity;
      saveOwner(writer, owner);
    }
    return identity;
  });
}

/** Leaves a host or group with credentials of its own wherever it used the identity. */
export function unlinkFromIdentity(
  store: Store,
  reference: Reference,
  entity: LinkedEntityReference,
): Promise<Identity> {
  return store.changeRecords((writer) => {
    const identity = readIdentity(store, reference);
    const owner = readOwner(store, entity);
    if (!owner) return identity;
    for (const place of [owner.ssh_config, owner.telnet_config, owner.ssh_config?.proxy]) {
      if (place?.identity?.local_id !== identity.local_id) continue;
      // A copy for each place, or editing the proxy's login would change the host's.
      place.identity = new Identity({ ...identity, is_visible: false }).prepareForDuplicate();
    }
    saveOwner(writer, owner);
    return identity;
  });
}

function readIdentity(store: Store, reference: Reference): Identity {
  const identity = store.getIdentity(reference);
  if (!identity?.is_visible) throw new SafeToLogError("The identity is not in the keychain");
  return identity;
}

function readOwner(store: Store, { entityName, local_id }: LinkedEntityReference): Owner | null {
  if (local_id === null) return null;
  return entityName === "host" ? store.getHost({ local_id }) : store.getGroup({ local_id });
}

function saveOwner(writer: RecordWriter, owner: Owner): void {
  if (owner instanceof Host) writer.setHost(owner);
  else writer.setGroup(owner);
}
