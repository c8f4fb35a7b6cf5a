import type { SnippetFields } from "#shared/records/snippet.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import { EntityRepository } from "./entity-repository.ts";
import type { HostSnippetsRepository } from "./host-snippets-repository.ts";

export class SnippetsRepository extends EntityRepository<SnippetFields> {
  #hostSnippets: HostSnippetsRepository;

  constructor(records: RecordDatabase, hostSnippets: HostSnippetsRepository) {
    super("snippets", records);
    this.#hostSnippets = hostSnippets;
  }

  override save(snippet: SnippetFields): void {
    this.database.transaction(() => {
      super.save(snippet);
      this.#hostSnippets.saveForSnippet(snippet);
    });
  }
}
