import { FIELDS } from "#shared/records/base-entity.ts";
import { createCloudConfig } from "#shared/records/cloud-config.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { HostReferenceFields } from "#shared/records/host-reference.ts";
import type { Identity } from "#shared/records/identity.ts";
import { type Transferable, type TransferKind, unmarshalEntity } from "#shared/vaults/transfer.ts";
import { CopyLabels } from "../../records/copy-labels.ts";
import { fetchRecord } from "../../records/stored-records.ts";
import type { Reference } from "../../storage/relations/reference.ts";
import type { EntityGraph } from "./entity-graph.ts";
import type { TransferContext } from "./transfer-context.ts";

/** The fields in which a copy differs from its original although nobody has edited either. */
const ownToCopy = new Set<string>([
  ...FIELDS,
  ...["changedFields", "label", "group", "package", "targetHosts", "credentials_mode", "ssh_key_id"],
  ...["os_name", "interaction_date", "connectionPath"],
]);

type Strategies = { [Kind in TransferKind]?: (copy: Transferable<Kind>) => void };

/**
 * Copies records of a graph in memory, with all that they refer to and that `isCopied` accepts. The copies refer
 * to each other as objects and have no ids: they are stored like moved records, straight into the target vault.
 */
export class CopyStrategies {
  /** The new copies, by their originals. */
  readonly copies = new Map<Transferable, Transferable>();
  readonly #reused = new Map<Transferable, Transferable>();
  readonly #graph: EntityGraph;
  readonly #context: TransferContext;
  readonly #isCopied: (record: Transferable) => boolean;
  readonly #labels: CopyLabels;

  constructor(graph: EntityGraph, context: TransferContext, isCopied: (record: Transferable) => boolean) {
    this.#graph = graph;
    this.#context = context;
    this.#isCopied = isCopied;
    this.#labels = new CopyLabels(context.store, (record) => context.target.holds(record));
  }

  /** The copy that stands for a record, from whichever graph; makes none. */
  get(record: Transferable): Transferable | undefined {
    const original = this.#graph.find(record.entityName, record);
    return original && (this.copies.get(original) ?? this.#reused.get(original));
  }

  /** `original` is an object of the graph. */
  getCopy<Kind extends Transferable>(original: Kind): Kind {
    const known = this.copies.get(original) ?? this.#reused.get(original) ?? this.#findEarlierCopy(original);
    if (known) return known as Kind;
    const copy = Object.assign(unmarshalEntity(original), { local_id: null, id: null }) as Kind;
    this.#labels.relabel(copy);
    // Noted before its references are followed, since chains and snippets can lead back to it.
    this.copies.set(original, copy);
    (this.#replaceReferences[copy.entityName] as ((copy: Transferable) => void) | undefined)?.(copy);
    return copy;
  }

  readonly #replaceReferences: Strategies = {
    sshKey: (key) => key.prepareForDuplicate(),
    identity: (identity) => {
      identity.ssh_key = this.#replace("sshKey", identity.ssh_key);
    },
    snippet: (snippet) => {
      snippet.package = this.#replace("snippetsPackage", snippet.package);
      snippet.targetHosts &&= this.#replaceHosts(snippet.targetHosts);
    },
    group: (group) => {
      group.parent_group = this.#replace("group", group.parent_group);
      group.cloud_config &&= createCloudConfig({ ...group.cloud_config, local_id: null, id: null });
      this.#copySettings(group);
    },
    host: (host) => {
      host.group = this.#replace("group", host.group);
      this.#copySettings(host);
    },
    portForwardingRule: (rule) => {
      rule.host = this.#replace("host", rule.host);
    },
  };

  #copySettings({ ssh_config, telnet_config }: Host | Group): void {
    const { proxy, host_chain } = ssh_config ?? {};
    if (proxy) proxy.identity = this.#replaceIdentity(proxy.identity);
    if (host_chain) host_chain.hosts_chain = this.#replaceHosts(host_chain.hosts_chain);
    for (const config of [ssh_config, telnet_config]) {
      if (!config) continue;
      config.identity = this.#replaceIdentity(config.identity);
      config.startup_snippet = this.#replace("snippet", config.startup_snippet);
      config.prepareForDuplicate();
    }
  }

  /** An inline identity is copied with its owner, also when it stays personal and so is not in the graph. */
  #replaceIdentity(identity: Identity | null): Identity | null {
    if (!identity || identity.is_visible) return this.#replace("identity", identity);
    const original = this.#graph.find("identity", identity);
    return original ? this.getCopy(original) : identity;
  }

  #replaceHosts<Entry extends HostReferenceFields>(references: readonly Entry[]): (Entry | Host)[] {
    return references.map((reference) => this.#replace("host", reference));
  }

  #replace<Kind extends TransferKind, Given extends Reference | null>(
    kind: Kind,
    reference: Given,
  ): Given | Transferable<Kind> {
    const original = this.#graph.find(kind, reference);
    return original && this.#isCopied(original) ? this.getCopy(original) : reference;
  }

  #contentOf(record: Transferable): string {
    const mode = "credentials_mode" in record && this.#context.target.modeOf(record);
    return JSON.stringify([mode, record], (name, value) => {
      if (name === "hosts_chain") return (value as HostReferenceFields[]).map(({ address }) => address);
      return ownToCopy.has(name) ? undefined : value;
    });
  }

  /** What the user has chosen is always copied anew, and so is what belongs to it alone. */
  #findEarlierCopy(original: Transferable): Transferable | undefined {
    if (this.#graph.isSelected(original) || (original.entityName === "identity" && !original.is_visible))
      return;
    const { store, target, copiesStorage } = this.#context;
    const local_id = copiesStorage.get(target.key, original);
    const copy = fetchRecord(store, original.entityName, { local_id });
    // The copy may have been deleted or moved on, and either of the two may have been edited.
    if (!copy || !target.holds(copy) || this.#contentOf(copy) !== this.#contentOf(original)) return;
    this.#reused.set(original, copy);
    return copy;
  }
}
