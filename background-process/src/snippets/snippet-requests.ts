import { setSnippet } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Serves the requests that change snippets and their packages. */
export function* serveSnippetRequests(store: Store): Workflow {
  yield* serveRecordRequests(store, setSnippet, async (fields) => {
    const snippet = new Snippet(fields);
    await store.changeRecords(() => {
      if (snippet.package?.local_id === null) store.snippetsPackagesRepository.save(snippet.package);
      store.snippetsRepository.save(snippet);
    });
    return store.getSnippet(snippet) ?? snippet;
  });
}
