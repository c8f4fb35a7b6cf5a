import { call } from "typed-redux-saga";
import { deleteWorkspaceTemplate, saveWorkspaceTemplate } from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { WorkspaceTemplate, type WorkspaceTemplateFields } from "#shared/workspaces/workspace-template.ts";
import { toPlainFailure } from "../plain-failure.ts";
import { publishRecords } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Saves and deletes the templates of workspaces, which stay on this device. */
export function* serveTemplateRequests(store: Store): Workflow {
  const repository = store.workspaceTemplatesRepository;
  // Published before the answer, because the windows compare their workspaces with this list.
  const publish = () => publishRecords(store);

  yield* serveRequests(
    saveWorkspaceTemplate,
    function* ({ workspaceTemplate }): Workflow<WorkspaceTemplateFields> {
      const template = { ...new WorkspaceTemplate(workspaceTemplate) };
      yield* call(() => repository.save(template));
      yield* publish();
      return template;
    },
    toPlainFailure,
  );
  yield* serveRequests(
    deleteWorkspaceTemplate,
    function* (local_id): Workflow {
      yield* call(() => repository.delete({ local_id }));
      yield* publish();
    },
    toPlainFailure,
  );
}
