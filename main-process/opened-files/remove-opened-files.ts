import { rm } from "node:fs/promises";
import { join } from "node:path";
import { takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { logger } from "#shared/logger/logger.ts";
import { removeObsoleteFiles } from "#shared/node/opened-file-origins.ts";
import type { MainApplication } from "../application/main-application.ts";

const folderOf = ({ options }: MainApplication) =>
  join(options.environment.userDataPath, OPENED_FILES_FOLDER);

/** Copies of remote files stay as long as an application may have them open, which ends with the program. */
export function removeSentFiles(app: MainApplication): void {
  try {
    removeObsoleteFiles(folderOf(app));
  } catch (error) {
    logger.exception("The copies of opened files could not be removed", error);
  }
}

/** Copies of remote files with unsent edits outlive their window, but not the account. */
export function* removeOpenedFilesAtLogout(app: MainApplication): Workflow {
  yield* takeEvery(logout.success.type, () =>
    rm(folderOf(app), { recursive: true, force: true }).catch((error) =>
      logger.exception("The copies of opened files could not be removed", error),
    ),
  );
}
