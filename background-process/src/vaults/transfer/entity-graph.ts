import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { HostReferenceFields } from "#shared/records/host-reference.ts";
import { Identity } from "#shared/records/identity.ts";
import { keepLogin, leaveGroup } from "#shared/records/leave-group.ts";
import {
  type Transferable,
  type TransferKind,
  transferKinds,
  unmarshalEntity,
} from "#shared/vaults/transfer.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";
import { fetchRecord, findRow } from "../../records/stored-records.ts";
import type { Reference } from "../../storage/relations/reference.ts";
import { findUsers } from "../../storage/relations/relations-in-force.ts";
import type { TransferContext } from "./transfer-context.ts";

type RelatedEntitiesMap = { [Kind in TransferKind]: Transferable<Kind>[] };

/**
 * All records that a selection takes along to another vault. Each has one object here, and every reference between
 * them is that very object: whatever gives a record a vault or an id gives it to all who refer to it.
 */
export class EntityGraph {
  /** The selected records, as this graph's own objects. */
  readonly originalEntities: Transferable[];
  /** In the order of discovery. Settings, proxies, chains and certificates stay inside their owners. */
  readonly relatedEntitiesMap = Object.fromEntries(
    transferKinds.map((kind) => [kind, []]),
  ) as unknown as RelatedEntitiesMap;
  readonly #context: TransferContext;
  readonly #substitute: (record: Transferable) => Transferable | undefined;
  /** Stored records by local path: those that are placed, and selected ones that wait for their turn. */
  readonly #known = new Map<string, Transferable>();
  readonly #visitedEntities = new Set<Transferable>();
  /** The selected records, and what lies in a selected group or package. */
  readonly #selection = new Set<Transferable>();

  /** `substitute` can give a copy that is to go in place of a record that the selection reaches. */
  constructor(
    selected: readonly Transferable[],
    context: TransferContext,
    substitute: (record: Transferable) => Transferable | undefined = () => undefined,
  ) {
    this.#context = context;
    this.#substitute = substitute;
    // The caller's objects are kept apart, but what they hold counts.
    const known = selected.map(
      (record) => this.#know(record.entityName, record, () => unmarshalEntity(record))!,
    );
    this.originalEntities = known.map((record) => substitute(record) ?? record);
    for (const record of known) {
      for (const member of [record, ...this.#contentsOf(record)])
        this.#selection.add(substitute(member) ?? member);
    }
    for (const record of this.#selection) this.#insertEntity(record);
  }

  all(): Transferable[] {
    return Object.values(this.relatedEntitiesMap).flat();
  }

  isSelected(record: Transferable): boolean {
    return this.#selection.has(record);
  }

  /** This graph's object for a stored record, if the record is in the graph. */
  find<Kind extends TransferKind>(kind: Kind, reference: Reference | null): Transferable<Kind> | undefined {
    const record = this.#known.get(`${kind}/${reference?.local_id}`);
    return record && this.#visitedEntities.has(record) ? (record as Transferable<Kind>) : undefined;
  }

  pruneAllPFRulesExcept(kept: readonly Reference[]): void {
    const ids = new Set(kept.map(({ local_id }) => local_id));
    const { relatedEntitiesMap: map } = this;
    map.portForwardingRule = map.portForwardingRule.filter(({ local_id }) => ids.has(local_id));
  }

  #contentsOf(record: Transferable): Transferable[] {
    const { store } = this.#context;
    if (record.entityName === "snippetsPackage") {
      return store
        .getChildrenSnippets(record)
        .map((snippet) => this.#know("snippet", snippet, () => snippet)!);
    }
    const tree = record.entityName === "group" ? store.getGroupTreeRecursively(record) : null;
    const members = [...(tree?.children_groups ?? []), ...(tree?.children_hosts ?? [])];
    return members.map((member) => this.#know(member.entityName, member, () => member)!);
  }

  #know(kind: TransferKind, { local_id }: Reference, read: () => Transferable | null): Transferable | null {
    if (!local_id) return read();
    const record = this.#known.get(`${kind}/${local_id}`) ?? read();
    if (record) this.#known.set(`${kind}/${local_id}`, record);
    return record;
  }

  /**
   * Places what a reference names, and gives its object. What a record embeds of another may be out of date, so the
   * other is read from the store; null if it is gone.
   */
  #follow<Kind extends TransferKind>(kind: Kind, reference: Reference | null): Transferable<Kind> | null {
    if (!reference) return null;
    const { store } = this.#context;
    const isUnsaved = !reference.local_id && !reference.id && "entityName" in reference;
    const found = isUnsaved
      ? (reference as Transferable)
      : this.#know(kind, findRow(store, kind, reference) ?? {}, () => fetchRecord(store, kind, reference));
    if (!found) return null;
    const copy = this.#substitute(found);
    if (copy?.local_id) return this.#follow(kind, copy);
    this.#insertEntity(copy ?? found);
    return (copy ?? found) as Transferable<Kind>;
  }

  #insertEntity(record: Transferable): void {
    if (this.#visitedEntities.has(record)) return;
    this.#visitedEntities.add(record);
    (this.relatedEntitiesMap[record.entityName] as Transferable[]).push(record);
    switch (record.entityName) {
      case "group":
        this.#leaveGroupBehind(record, record.parent_group);
        this.#addSettings(record);
        break;
      case "host":
        this.#leaveGroupBehind(record, record.group);
        this.#addSettings(record);
        for (const { attributes } of findUsers(this.#context.store.collections, "pf_rules", "host", record)) {
          this.#follow("portForwardingRule", attributes);
        }
        break;
      case "portForwardingRule":
        // A rule whose host is out of reach holds an empty one.
        if (record.host.local_id) record.host = this.#follow("host", record.host) ?? record.host;
        break;
      case "identity":
        record.ssh_key = this.#follow("sshKey", record.ssh_key);
        break;
      case "snippet":
        // A startup snippet runs on the host that it belongs to, and so does not need its own targets there.
        if (this.#selection.has(record)) record.targetHosts &&= this.#followHosts(record.targetHosts);
    }
  }

  /** Unless the record's group is selected too, or lies in the target vault already. */
  #leaveGroupBehind(record: Host | Group, group: Group | null): void {
    if (!group) return;
    const { store, target } = this.#context;
    const row = findRow(store, "group", group);
    const known = this.#known.get(`group/${row?.local_id}`);
    if (row && target.holds(row)) return;
    if (known && this.#selection.has(known)) keepLogin(record, group, this.#groupsFrom(known as Group));
    else leaveGroup(record, fetchRecord(store, "group", group));
  }

  /** This graph's objects for a group that goes along, and for those above it. */
  #groupsFrom(group: Group): Group[] {
    const above = this.#known.get(`group/${group.parent_group?.local_id}`);
    return above && this.#selection.has(above) && above !== group
      ? [group, ...this.#groupsFrom(above as Group)]
      : [group];
  }

  #addSettings(owner: Host | Group): void {
    const { ssh_config, telnet_config } = owner;
    const takesCredentials = this.#context.target.takesCredentialsOf(owner);
    const proxy = ssh_config?.proxy;
    // The store keeps a login typed into a proxy personal, and so one from the user's own keychain goes as if typed.
    if (proxy?.identity?.is_visible && !takesCredentials) {
      const identity = fetchRecord(this.#context.store, "identity", proxy.identity);
      if (identity && insidePersonalVault(identity))
        proxy.identity = new Identity({ ...identity, is_visible: false }).prepareForDuplicate();
    }
    if (proxy && (takesCredentials || proxy.identity?.is_visible))
      proxy.identity = this.#addIdentity(proxy.identity);
    for (const config of [ssh_config, telnet_config]) {
      if (!config) continue;
      config.startup_snippet = this.#follow("snippet", config.startup_snippet);
      if (takesCredentials) config.identity = this.#addIdentity(config.identity);
    }
    const chain = ssh_config?.host_chain;
    if (chain) chain.hosts_chain = this.#followHosts(chain.hosts_chain);
  }

  /** An inline identity is part of its owner, so the owner's version counts. */
  #addIdentity(identity: Identity | null): Identity | null {
    if (!identity || identity.is_visible) return this.#follow("identity", identity);
    const known = this.#know("identity", identity, () => identity) as Identity;
    this.#insertEntity(known);
    return known;
  }

  /** A host that this device has not received keeps its place in the list. */
  #followHosts<Entry extends HostReferenceFields>(references: readonly Entry[]): (Entry | Host)[] {
    return references.map((reference) => this.#follow("host", reference) ?? reference);
  }
}
