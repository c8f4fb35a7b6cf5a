import type { SnippetFields } from "#shared/records/snippet.ts";
import { applyVaultConfig, sameVault } from "#shared/records/vault.ts";
import type { Fields, SyncModel } from "../collections/sync-model.ts";
import type { Reference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";

/** The links from snippets to their target hosts. */
export class HostSnippetsRepository extends EntityRepository {
  /** Brings the links in line with the snippet's targets and vault. */
  saveForSnippet(snippet: SnippetFields): void {
    const vault = applyVaultConfig(snippet);
    // A target can have been deleted since the snippet was read.
    const wanted = new Set((snippet.targetHosts ?? []).flatMap((host) => this.#hostOf(host) ?? []));
    const links = this.filterBasedOn("snippet", snippet);
    this.database.transaction(() => {
      for (const link of links) {
        const host = this.#hostOf(link.attributes.host as Reference);
        // A host that has not been received yet was not shown to the user either.
        if (host && !wanted.delete(host)) this.deleteAllInArray([link]);
        else if (!sameVault(link.attributes, vault)) this.collection.save(link, vault as object as Fields);
      }
      for (const { attributes: host } of wanted) this.save({ local_id: null }, { host, snippet, ...vault });
    });
  }

  #hostOf(reference: Reference): SyncModel | undefined {
    return this.collections.hosts.findById(reference);
  }
}
