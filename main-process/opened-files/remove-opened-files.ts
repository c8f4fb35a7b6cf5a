/*
 * Deletes the folder of opened files from the user's data each time a log-out succeeds.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { logger } from "#shared/logger/logger.ts";
import type { MainApplication } from "../application/main-application.ts";

/** Copies of remote files with unsent edits outlive their window, but not the account. */
export function* removeOpenedFilesAtLogout({ options }: MainApplication): Workflow {
  // With `force` a folder that does not exist is no error. Other failures are caught and logged
  // here, since a rejected promise would end this workflow and whatever it is attached to.
  yield* takeEvery(logout.success.type, () =>
    rm(join(options.environment.userDataPath, OPENED_FILES_FOLDER), { recursive: true, force: true }).catch(
      (error) => logger.exception("The copies of opened files could not be removed", error),
    ),
  );
}
