import { getVisiblePublicKey } from "#native/libvellmar/key-reader.ts";
import { type ImportCounts, noImportCounts, sumImportCounts } from "#shared/import/import-counts.ts";
import {
  hasClosedPassword,
  type RawEntities,
  type RawHost,
  type RawKeyFile,
  type RawLevel,
} from "#shared/import/raw-entities.ts";
import { logger } from "#shared/logger/logger.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { attemptAsync } from "#shared/result.ts";
import { type ImportAdapter, ImportErasedError, type Importer } from "../storage/store-parts.ts";
import { readImportKey } from "./read-import-key.ts";

/** The level that is being stored. */
interface Level {
  group: Group | null;
  tags: ReadonlySet<string>;
  counts: ImportCounts;
}

/**
 * Turns one tree into records. A host, rule or chain that cannot be stored is counted and left out; any other
 * failure ends the import, and what was stored until then stays.
 */
export class EntitiesImporter implements Importer {
  readonly #adapter: ImportAdapter;
  /** The user's own keys and those of this import, by their trimmed text. */
  readonly #keysByContent: Map<string, SshKey>;
  /** What each path or carried text has given, so that a key of a thousand hosts is read once. */
  readonly #keysBySource = new Map<string, SshKey | undefined>();
  readonly #identitiesByLabel = new Map<string, Identity>();
  #hasLoggedFailure = false;

  constructor(existingKeysByContent: ReadonlyMap<string, SshKey>, persistAdapter: ImportAdapter) {
    this.#keysByContent = new Map(existingKeysByContent);
    this.#adapter = persistAdapter;
  }

  /** `results` gets the counts of each level as it goes, so the caller has them after a failure too. */
  async importEntities(tree: RawEntities, parentGroup: Group | null, results: ImportCounts[]) {
    const counts = await this.#importLevel(tree, parentGroup, new Set(tree.tags), results);
    for (const { label, script } of tree.snippets) {
      await this.#adapter.saveSnippet(new Snippet({ label, script }));
      counts.numberOfSnippets++;
    }
    for (const { marker, hostnames, key, comment } of tree.knownHosts) {
      await this.#adapter.saveKnownHost(new KnownHost({ marker, hostnames, key, comment }));
      counts.numberOfKnownHosts++;
    }
    for (const file of tree.keyPaths ?? []) await this.#importKey(file, counts, "numberOfLooseKeys");
    return sumImportCounts(results);
  }

  async #importLevel(raw: RawLevel, group: Group | null, tags: Level["tags"], results: ImportCounts[]) {
    const counts = noImportCounts();
    results.push(counts);
    await this.#importHostEntities(raw.hosts, { group, tags, counts });
    for (const rawGroup of raw.groups) {
      const subgroup = new Group({ label: rawGroup.label }, group);
      await this.#adapter.saveGroup(subgroup);
      counts.numberOfGroups++;
      await this.#importLevel(rawGroup, subgroup, tags, results);
    }
    return counts;
  }

  /** Rules and chains follow when all hosts of the level are stored: a jump host may come after its user. */
  async #importHostEntities(rawHosts: readonly RawHost[], level: Level): Promise<void> {
    const saved: [RawHost, Host][] = [];
    const firstByLabel = new Map<string, Host>();
    for (const raw of rawHosts) {
      const host = await this.#importHost(raw, level);
      if (!host) continue;
      saved.push([raw, host]);
      if (!firstByLabel.has(host.displayLabel)) firstByLabel.set(host.displayLabel, host);
    }
    for (const [raw, host] of saved) {
      for (const rule of raw.pfRules) {
        const record = new PortForwardingRule({ ...rule, host });
        const isSaved = await this.#trySaving(() => this.#adapter.savePortForwardingRule(record));
        level.counts[isSaved ? "numberOfPFRules" : "numberOfFailedPFRules"]++;
      }
      const { ssh_config } = host;
      if (raw.hostChain.length === 0 || !ssh_config) continue;
      const hosts_chain = raw.hostChain.flatMap((label) => firstByLabel.get(label) ?? []);
      const chain = new LegacyHostChain({ hosts_chain });
      const isSaved = await this.#trySaving(() => this.#adapter.saveHostChain(chain, ssh_config));
      if (!isSaved || hosts_chain.length < raw.hostChain.length) level.counts.numberOfFailedChains++;
    }
  }

  async #importHost(raw: RawHost, { group, tags, counts }: Level): Promise<Host | undefined> {
    const { label, address, sshConfig, telnetConfig, identityFile } = raw;
    const identity = this.#identityOf(raw);
    const key = sshConfig && identityFile && (await this.#importKey(identityFile, counts, "numberOfKeys"));
    if (key) identity.ssh_key = key;
    if (identityFile && !key) counts.numberOfIgnoredKeys++;

    let host: Host | undefined;
    const isSaved = await this.#trySaving(async () => {
      // Settings hold a copy of the identity, which must have its id by then.
      if (identity.is_visible && identity.local_id === null) await this.#adapter.saveIdentity(identity);
      const hasLogin = Boolean(identity.username || identity.password);
      const fields = {
        label,
        address,
        tags: raw.tags?.filter((tag) => tags.has(tag)),
        ssh_config: sshConfig && { ...sshConfig, identity: hasLogin || key ? identity : null },
        telnet_config: telnetConfig && { ...telnetConfig, identity: hasLogin ? identity : null },
      };
      host = new Host(fields, group);
      await this.#adapter.saveHost(host);
    });
    if (!isSaved) {
      counts.numberOfFailedHosts++;
      counts.numberOfFailedPFRules += raw.pfRules.length;
      return undefined;
    }
    counts.numberOfHosts++;
    if (hasClosedPassword(raw)) counts.numberOfClosedPasswords++;
    return host;
  }

  #identityOf(raw: RawHost): Identity {
    const { is_visible, label, username } = raw.identity;
    const password = hasClosedPassword(raw) ? null : raw.identity.password?.value;
    const identity = new Identity({ is_visible, label, username, password });
    if (!is_visible || !label) return identity;
    if (!this.#identitiesByLabel.has(label)) this.#identitiesByLabel.set(label, identity);
    return this.#identitiesByLabel.get(label)!;
  }

  /** Gives the stored key of a file, and stores it first if it is new. */
  async #importKey(file: RawKeyFile, counts: ImportCounts, countOfNew: keyof ImportCounts) {
    const source = file.content ?? file.path;
    if (this.#keysBySource.has(source)) return this.#keysBySource.get(source);
    const read = await readImportKey(file);
    const key = read && (this.#findSameKey(read, file) ?? read);
    if (!key) counts.numberOfUnreadableKeyFiles++;
    else if (key.local_id === null) {
      await this.#adapter.saveSshKey(key);
      this.#keysByContent.set(key.private_key, key);
      counts[countOfNew]++;
    }
    this.#keysBySource.set(source, key);
    return key;
  }

  /** A PuTTY key gets another text at every conversion, so it is recognised by its public half. */
  #findSameKey({ private_key }: SshKey, { path }: RawKeyFile): SshKey | undefined {
    const same = this.#keysByContent.get(private_key);
    const publicKey = /\.ppk$/i.test(path) && getVisiblePublicKey(private_key);
    if (same || !publicKey) return same;
    return this.#keysByContent.values().find((known) => {
      const other = getVisiblePublicKey(known.private_key);
      return other && Buffer.compare(other, publicKey) === 0;
    });
  }

  async #trySaving(save: () => Promise<void>): Promise<boolean> {
    const outcome = await attemptAsync(save);
    if (!outcome.ok && outcome.error instanceof ImportErasedError) throw outcome.error;
    // A full disk fails every record alike.
    if (!outcome.ok && !this.#hasLoggedFailure)
      logger.exception("An imported record was not saved", outcome.error);
    this.#hasLoggedFailure ||= !outcome.ok;
    return outcome.ok;
  }
}
