import { call, put } from "typed-redux-saga";
import { deleteHistoryCommands, saveHistoryCommands } from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { isValidCommandForHistory } from "#shared/records/history-command.ts";
import { patchEntities, updateEntities } from "#shared/state/entities.ts";
import { toPlainFailure } from "../plain-failure.ts";

import type { Store } from "../storage/store.ts";

/** Serves the requests that change the history of shell commands. */
export function* serveHistoryCommandRequests({ historyCommandRepository: repository }: Store): Workflow {
  yield* serveRequests(
    saveHistoryCommands,
    function* (commands): Workflow {
      const patch = repository.record(commands.filter(({ script }) => isValidCommandForHistory(script)));
      if (patch.changed.length + patch.removed.length === 0) return;
      yield* put(patchEntities({ historyCommands: patch }));
    },
    toPlainFailure,
  );

  yield* serveRequests(
    deleteHistoryCommands,
    function* (): Workflow {
      yield* call(() => repository.deleteAll());
      yield* put(updateEntities({ historyCommands: repository.list() }));
    },
    toPlainFailure,
  );
}
