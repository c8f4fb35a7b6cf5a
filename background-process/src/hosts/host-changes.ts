import { SafeToLogError } from "#shared/errors.ts";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { CopyLabels } from "../records/copy-labels.ts";
import type { RecordReader } from "../storage/record-reader.ts";
import type { Reference } from "../storage/relations/reference.ts";
import type { Store } from "../storage/store.ts";

// Each of these is one transaction: a failure changes nothing.

export function storeGroup(store: Store, group: Group, host?: Host): Promise<void> {
  return store.changeRecords((writer, reader) => {
    refuseLoop(store, reader, group);
    writer.setGroup(group);
    if (host) writer.setHost(Object.assign(host, { group }));
  });
}

/** Records that were deleted meanwhile are left out: saving them would bring them back. */
export function moveToGroup(
  store: Store,
  { hosts, groups }: { hosts: readonly HostFields[]; groups: readonly GroupFields[] },
  target: GroupFields | null,
): Promise<void> {
  return store.changeRecords((writer, reader) => {
    const parent = target && store.getGroup(target);
    if (target && !parent) throw new SafeToLogError("The target group has been removed");
    for (const host of hosts) {
      if (store.hostsRepository.getModel(host)) writer.setHost(new Host(host, parent));
    }
    for (const fields of groups) {
      if (!store.groupsRepository.getModel(fields)) continue;
      const group = new Group(fields, parent);
      refuseLoop(store, reader, group);
      writer.setGroup(group);
    }
  });
}

/** Gives the stored copies. */
export function storeDuplicates(store: Store, references: readonly Reference[]): Promise<Host[]> {
  return store.changeRecords((writer) => {
    const labels = new CopyLabels(store);
    const copies = references.flatMap((reference) => store.getHost(reference) ?? []);
    for (const copy of copies) {
      copy.prepareForDuplicate();
      labels.relabel(copy);
      writer.setHost(copy);
    }
    return copies;
  });
}

/** Gives all that has gone, also what lay inside the groups. */
export function removeHostsAndGroups(
  store: Store,
  { hosts, groups }: { hosts: readonly Reference[]; groups: readonly Reference[] },
): Promise<{ hosts: Host[]; groups: Group[] }> {
  return store.changeRecords((writer, reader) => {
    const tops = groups.flatMap((group) => store.groupsRepository.getModel(group) ?? []);
    const subtrees = [...new Set(tops.flatMap((top) => reader.subtreeOf(top)))];
    const allHosts = new Set([
      ...reader.hostsIn(subtrees),
      ...hosts.flatMap((host) => store.hostsRepository.getModel(host) ?? []),
    ]);
    const removed = {
      hosts: [...allHosts].map(({ attributes }) => new Host(reader.host(attributes)!, null)),
      groups: subtrees.map(({ attributes }) => new Group(reader.group(attributes)!, null)),
    };
    writer.deleteHosts(removed.hosts);
    writer.deleteGroups(subtrees);
    return removed;
  });
}

/** A group below itself would be reached from no level of the screen. */
function refuseLoop({ groupsRepository }: Store, reader: RecordReader, group: Group): void {
  const stored = groupsRepository.getModel(group);
  const parent = groupsRepository.getModel(group.parent_group);
  if (stored && parent && reader.subtreeOf(stored).includes(parent)) {
    throw new SafeToLogError("A group cannot lie inside itself");
  }
}
