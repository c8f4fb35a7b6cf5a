import { existsSync } from "node:fs";
import { join } from "node:path";
import { call, put, takeEvery } from "typed-redux-saga";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { localVersionOf, readOrigin } from "#shared/node/opened-file-origins.ts";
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
    if (!(yield* call(untilUnsent, folder, path, sentVersion ?? localVersionOf(path)))) return;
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

/** Resolves to true once the file has another version, and to false when its folder is removed, as at a log-out. */
function untilUnsent(folder: string, path: string, sentVersion: string | undefined): Promise<boolean> {
  return new Promise((resolve) => {
    const check = () => {
      const version = localVersionOf(path);
      const isUnsent = version !== undefined && version !== sentVersion;
      // Some editors remove the file for a moment.
      if (!isUnsent && existsSync(folder)) return;
      stop();
      resolve(isUnsent);
    };
    const stop = watchFolder(folder, check);
    check();
  });
}
