import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { call, put, takeEvery } from "typed-redux-saga";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { forgetOrigin, localVersionOf, readOrigin, saveOrigin } from "#shared/node/opened-file-origins.ts";
import { watchFolder } from "#shared/node/watch-folder.ts";
import { addSnackNotification } from "#shared/state/snacks.ts";

/** The temporary folder of a remote file whose panel has left its host, or whose window has closed. */
export const openedFileLeft = createLocalAction<string>("OPENED_FILE_LEFT");

/** Says so at once when such a file has changes, which its host will not get. */
export function* watchLeftFiles(): Workflow {
  yield* takeEvery(openedFileLeft.type, function* ({ payload: folder }: ReturnType<typeof openedFileLeft>) {
    const origin = readOrigin(folder);
    if (!origin) return;
    const { filename, hostName, sentVersion } = origin;
    const path = join(folder, filename);
    const knownVersion = sentVersion ?? localVersionOf(path);
    const isUsed = () => existsSync(folder) && readdirSync(folder).length > 0;
    if (!isUsed()) {
      // The last exit has removed the file. The name of its host stays on the disk only if an application saves it again.
      forgetOrigin(folder);
      if (!(yield* call(untilFolder, folder, isUsed))) return;
      saveOrigin(folder, origin);
    }
    const isUnsent = () => ![undefined, knownVersion].includes(localVersionOf(path));
    if (!(yield* call(untilFolder, folder, isUnsent))) return;
    yield* put(
      addSnackNotification({
        id: crypto.randomUUID(),
        createdAt: new Date(),
        variant: "alert",
        title: "Changes were not sent",
        message: `"${filename}" has been saved, but its panel has left ${hostName}. The changes are only in "${path}".`,
      }),
    );
  });
}

/** Resolves to true once this holds for the folder, and to false when the folder is removed, as at a log-out. */
function untilFolder(folder: string, holds: () => boolean): Promise<boolean> {
  return new Promise((resolve) => {
    const check = () => {
      const isMet = holds();
      // Some editors remove the file for a moment.
      if (!isMet && existsSync(folder)) return;
      stop();
      resolve(isMet);
    };
    const stop = watchFolder(folder, check);
    check();
  });
}
