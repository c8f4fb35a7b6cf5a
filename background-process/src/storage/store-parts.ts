import type { ImportCounts } from "#shared/import/import-counts.ts";
import type { RawEntities } from "#shared/import/raw-entities.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { KnownHost } from "#shared/records/known-host.ts";
import type { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import type { SshConfig } from "#shared/records/ssh-config.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { KeyloomRepository } from "../keyloom/keyloom-repository.ts";
import type { Database } from "./database/database.ts";
import type { Store } from "./store.ts";

/** The parts that other features plug into the store. */
export interface StoreParts<SyncApiService> {
  databasePath: string;
  makeKeyloomRepository?(database: Database): KeyloomRepository;
  makeImporter?: MakeImporter;
  makeSyncApiService?(store: Store<SyncApiService>): SyncApiService;
}

/** `keys` holds the user's own keys by their trimmed private text, so that no key is imported twice. */
export type MakeImporter = (keys: ReadonlyMap<string, SshKey>, adapter: ImportAdapter) => Importer;

export interface Importer {
  importEntities(
    entities: RawEntities,
    parentGroup: Group | null,
    results: ImportCounts[],
  ): Promise<ImportCounts>;
}

export type ImportedEntity = Host | Group | Identity | SshKey | PortForwardingRule | Snippet | KnownHost;

/** The store was emptied, as a logout does, while an import was being saved. */
export class ImportErasedError extends Error {
  override name = "ImportErasedError";
  override message = "You were logged out during the import.";
}

/** How the importer stores what it has found. After an `ImportErasedError`, it stores nothing more. */
export interface ImportAdapter {
  saveIdentity(identity: Identity): Promise<void>;
  saveHost(host: Host): Promise<void>;
  saveSshKey(key: SshKey): Promise<void>;
  savePortForwardingRule(rule: PortForwardingRule): Promise<void>;
  saveGroup(group: Group): Promise<void>;
  saveSnippet(snippet: Snippet): Promise<void>;
  saveKnownHost(knownHost: KnownHost): Promise<void>;
  saveHostChain(chain: LegacyHostChain, sshConfig: SshConfig): Promise<void>;
}
