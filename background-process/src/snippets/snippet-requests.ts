import { call, put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import {
  deleteSnippets,
  deleteSnippetsPackages,
  duplicateSnippets,
  entitiesRemoved,
  moveSnippetToSnippetsPackage,
  setSnippet,
  setSnippetsPackage,
} from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { sameVault } from "#shared/records/vault.ts";
import { offerUndo } from "#shared/undo.ts";
import { CopyLabels } from "../records/copy-labels.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import { serveRecordSaves } from "../records/serve-record-saves.ts";
import type { Store } from "../storage/store.ts";

const snippetRemoved = ({ aianalyticsID }: Snippet) =>
  analytics("snippetsRemoved", { numberOfRemovedSnippets: 1, aianalyticsID });

const allRemoved = (records: { entityLocalPath: string }[]) =>
  entitiesRemoved({ entitiesLocalPath: records.map(({ entityLocalPath }) => entityLocalPath) });

/** Serves the requests that change snippets and their packages. */
export function* serveSnippetRequests(store: Store): Workflow {
  const storedSnippets = (references: { local_id: number | null }[]) =>
    references.flatMap((reference) => store.getSnippet(reference) ?? []);

  yield* serveRecordSaves(store, setSnippet, {
    RecordClass: Snippet,
    recordOf: (snippet) => snippet,
    getStored: (reference) => store.getSnippet(reference),
    save: (snippet) => saveSnippet(store, snippet),
  });

  yield* serveRecordSaves(store, setSnippetsPackage, {
    RecordClass: SnippetsPackage,
    recordOf: (snippetsPackage) => snippetsPackage,
    getStored: (reference) => store.getSnippetsPackage(reference),
    *save(snippetsPackage): Workflow<SnippetsPackage> {
      yield* call(() => store.setSnippetsPackage(snippetsPackage));
      return store.getSnippetsPackage(snippetsPackage) ?? snippetsPackage;
    },
  });

  yield* serveRecordRequests(store, duplicateSnippets, (references) =>
    store.changeRecords(() => {
      const labels = new CopyLabels(store);
      for (const copy of storedSnippets(references)) {
        copy.prepareForDuplicate();
        labels.relabel(copy);
        store.snippetsRepository.save(copy);
      }
    }),
  );

  yield* serveRecordRequests(
    store,
    moveSnippetToSnippetsPackage,
    function* ({ snippets, snippetsPackage, cancelable }, { meta }): Workflow {
      if (cancelable) yield* offerUndo(meta?.windowId, "Moving", snippets, `to ${snippetsPackage.label}`);
      // The records are read only now, so that what was edited during the wait is not overwritten.
      yield* call(() =>
        store.changeRecords(() => {
          const target = store.getSnippetsPackage(snippetsPackage);
          if (!target) throw new SafeToLogError("The package has been removed");
          for (const snippet of storedSnippets(snippets)) {
            if (!sameVault(snippet, target)) throw new SafeToLogError("The package lies in another vault");
            snippet.package = target;
            store.snippetsRepository.save(snippet);
          }
        }),
      );
    },
  );

  yield* serveRecordRequests(store, deleteSnippets, function* (references): Workflow {
    const snippets = storedSnippets(references);
    yield* call(() => store.deleteSnippet(...snippets));
    for (const snippet of snippets) yield* put(snippetRemoved(snippet));
    yield* put(allRemoved(snippets));
  });

  yield* serveRecordRequests(store, deleteSnippetsPackages, function* (references): Workflow {
    const packages = references.flatMap((reference) => store.getSnippetsPackage(reference) ?? []);
    const snippets = packages.flatMap((snippetsPackage) => store.getChildrenSnippets(snippetsPackage));
    yield* call(() =>
      store.changeRecords((writer) => {
        writer.delete("snippets", snippets);
        writer.delete("snippets_packages", packages);
      }),
    );
    for (const { is_shared, id } of packages) {
      yield* put(
        analytics("snippetPackageDeleted", {
          isSharedEntity: toYesOrNo(is_shared),
          snippetPackages: store.snippetsPackagesRepository.length,
          snippetPackageID: id ?? -1,
        }),
      );
    }
    for (const snippet of snippets) yield* put(snippetRemoved(snippet));
    yield* put(allRemoved(packages));
  });
}

/** A package that is not stored yet is stored together with the snippet that names it. */
function* saveSnippet(store: Store, snippet: Snippet): Workflow<Snippet> {
  const newPackage = snippet.package?.local_id === null ? snippet.package : undefined;
  yield* call(() =>
    store.changeRecords(() => {
      if (newPackage) store.snippetsPackagesRepository.save(newPackage);
      store.snippetsRepository.save(snippet);
    }),
  );
  if (newPackage) {
    const isTagName = store.tagsRepository.queryByLabel(newPackage.label).length > 0;
    yield* put(
      analytics("snippetPackageCreated", {
        isSharedEntity: toYesOrNo(newPackage.is_shared),
        snippetPackages: store.snippetsPackagesRepository.length,
        packageOrigin: isTagName ? "Host Tag" : "Snippet Form",
        predefinedSnippetPackageID: newPackage.analytics_id,
      }),
    );
  }
  return store.getSnippet(snippet) ?? snippet;
}
