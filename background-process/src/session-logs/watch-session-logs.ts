/*
 * Starts the handlers for log files, bookmarks and vault log settings, then stays in the upload
 * loop. A changed setting goes to the service first, its answer then updates the state, and
 * switching logs off finally asks for the vault's logs to be deleted.
 */
import { call, put } from "typed-redux-saga";
import { deleteSessionLogsByVault } from "#shared/actions/entities.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { updateVaultLogSettings } from "#shared/actions/team.ts";
import { PERSONAL_VAULT_ID } from "#shared/records/vault.ts";
import { setVaultsLogSettings } from "#shared/state/vaults.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { buildSessionLogsSettingsPerVault } from "../team/load-vaults.ts";
import { serveBookmarkRequests } from "./bookmark-requests.ts";
import { serveLogFileRequests } from "./log-file-requests.ts";
import { watchUploads } from "./watch-uploads.ts";

/** Everything that the background does for session logs once they are recorded. */
export function* watchSessionLogs(facade: ApiFacade): Workflow {
  yield* serveLogFileRequests(facade);
  yield* serveBookmarkRequests(facade);
  yield* serveRequests(updateVaultLogSettings, function* ({ vaultId, enabled }): Workflow {
    const { api } = facade;
    const change = { session_logs_settings: { enabled } };
    const list = yield* call(() =>
      vaultId === PERSONAL_VAULT_ID ? api.updatePersonalVault(change) : api.updateVault(vaultId, change),
    );
    yield* put(
      setVaultsLogSettings(buildSessionLogsSettingsPerVault(list.session_logs_settings, list.vaults)),
    );
    // An error from the service call leaves the handler before this step, so a change that failed
    // deletes no logs.
    if (!enabled) yield* callRequest(deleteSessionLogsByVault, { vaultId });
  });
  // This has to stay last: `watchUploads` loops without end, so a step after it would not be
  // reached.
  yield* watchUploads(facade);
}
