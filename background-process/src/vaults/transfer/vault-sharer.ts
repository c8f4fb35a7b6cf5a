import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { type Transferable, type TransferKind, transferKinds } from "#shared/vaults/transfer.ts";
import { findRow } from "../../records/stored-records.ts";
import { RecordReader } from "../../storage/record-reader.ts";
import type { RecordWriter } from "../../storage/record-writer.ts";
import type { Reference } from "../../storage/relations/reference.ts";
import type { TransferContext } from "./transfer-context.ts";

const depthOf = (group: Group | null): number => (group ? 1 + depthOf(group.parent_group) : 0);

/** Stores records in the target vault. The caller has a transaction open. */
export class VaultSharer {
  readonly #context: TransferContext;
  readonly #writer: RecordWriter;

  constructor(context: TransferContext, writer: RecordWriter) {
    this.#context = context;
    this.#writer = writer;
  }

  /** The records refer to each other as objects, and get their ids here. */
  share(records: readonly Transferable[]): void {
    const {
      snippet: snippets = [],
      group: groups = [],
      host: hosts = [],
      ...others
    } = Object.groupBy(records, ({ entityName }) => entityName);
    const byKind = {
      ...others,
      snippet: snippets,
      host: hosts,
      group: (groups as Group[]).toSorted((one, other) => depthOf(one) - depthOf(other)),
    };
    for (const kind of transferKinds) {
      for (const record of byKind[kind] ?? [])
        (this.#operations[kind] as (record: Transferable) => void)(record);
    }
    // Only now does every host have its id, which chains and the targets of snippets need.
    for (const owner of [...groups, ...hosts]) this.#hostChain(owner as Host | Group);
    for (const snippet of snippets as Transferable<"snippet">[]) {
      snippet.targetHosts &&= snippet.targetHosts.filter((host) => this.#isInTarget("host", host));
      this.#context.store.hostSnippetsRepository.saveForSnippet(snippet);
    }
  }

  readonly #operations: { [Kind in TransferKind]: (record: Transferable<Kind>) => void } = {
    snippetsPackage: (record) => this.#context.store.snippetsPackagesRepository.save(this.#inject(record)),
    sshKey: (key) => {
      if (!this.#mustRecreate(key)) return this.#writer.setSshKey(this.#inject(key));
      takeIds(key, this.#writer.recreateSshKey(this.#inject(key), this.#freshReader()));
    },
    identity: (identity) => {
      const mustRecreate = this.#mustRecreate(identity);
      this.#inject(identity);
      if (!identity.is_visible) {
        // An inline identity is saved with its owner, which also deletes the one that it replaces.
        if (mustRecreate) identity.prepareForDuplicate();
      } else if (mustRecreate) {
        takeIds(identity, this.#writer.recreateIdentity(identity, this.#freshReader()));
      } else {
        this.#context.store.identitiesRepository.save(identity);
      }
    },
    snippet: (snippet) => {
      if (!this.#isInTarget("snippetsPackage", snippet.package)) snippet.resetPackage();
      this.#context.store.snippetsRepository.save(this.#inject(snippet));
    },
    group: (group) => this.#writer.setGroup(this.#injectWithMode(group)),
    host: (host) => this.#writer.setHost(this.#injectWithMode(host)),
    portForwardingRule: (rule) => this.#context.store.pfRulesRepository.save(this.#inject(rule)),
    knownHost: (knownHost) => this.#context.store.knownHostsRepository.save(this.#inject(knownHost)),
  };

  #hostChain({ ssh_config }: Host | Group): void {
    const { hostChainsRepository: chains } = this.#context.store;
    const chain = ssh_config?.host_chain;
    if (chain && !chains.hasLostAllHosts(chain)) chains.save(this.#inject(chain), { ssh_config });
  }

  /**
   * With key sync off, a personal key is never pushed, so the service would keep the team's version for ever. A new
   * record takes its place, and the deletion of the old one is pushed.
   */
  #mustRecreate(record: Identity | SshKey): boolean {
    const { target, isSyncingKeys } = this.#context;
    return target.isPersonal && !isSyncingKeys && record.local_id !== null && !target.holds(record);
  }

  /** A package or host that goes along has been stored before this is asked. */
  #isInTarget(kind: TransferKind, record: Reference | null): boolean {
    const row = findRow(this.#context.store, kind, record);
    return row !== undefined && this.#context.target.holds(row);
  }

  #inject<Kind extends object>(record: Kind): Kind {
    return Object.assign(record, this.#context.target.vault);
  }

  #injectWithMode<Kind extends Host | Group>(record: Kind): Kind {
    record.credentials_mode = this.#context.target.modeOf(record);
    return this.#inject(record);
  }

  /** A reader keeps what it has read, and this transaction writes. */
  #freshReader(): RecordReader {
    const { collections, historyRepository } = this.#context.store;
    return new RecordReader(collections, historyRepository);
  }
}

/** Whoever refers to the object then refers to the record that has replaced it. */
function takeIds(record: Transferable, replacement: Transferable | null): void {
  if (replacement) Object.assign(record, { local_id: replacement.local_id, id: replacement.id });
}
