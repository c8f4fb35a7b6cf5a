import { join } from "node:path";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { openWithSystem } from "#native/desktop-shell/opener.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { findSentFiles, findUnsentFiles, saveOrigin } from "#shared/node/opened-file-origins.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openedFileLeft } from "./watch-left-files.ts";

/** Names the edited files that their hosts do not have, also those saved after the program had ended. Called at its start. */
export async function reportUnsentFiles({ shell, store, options }: MainApplication): Promise<void> {
  const folder = join(options.environment.userDataPath, OPENED_FILES_FOLDER);
  // Applications may still have the others open, and save them.
  for (const { tempDirectoryPath } of findSentFiles(folder))
    store.dispatch(openedFileLeft(tempDirectoryPath));
  const unsent = findUnsentFiles(folder)
    .map((file) => ({ ...file, unsent: file.unsent.filter((name) => !file.origin.reported?.includes(name)) }))
    .filter(({ unsent }) => unsent.length > 0);
  if (unsent.length === 0) return;
  const answer = await showMessageBox(
    shell,
    {
      type: "warning",
      title: "Changes were not sent",
      message: "These edited files have not reached their hosts:",
      detail: unsent
        .flatMap(({ origin: { filename, hostName, remotePath }, unsent }) =>
          unsent.map((name) =>
            name === filename
              ? `${name} (${hostName}: ${remotePath})`
              : `${name} (saved beside ${filename} of ${hostName})`,
          ),
        )
        .join("\n"),
      buttons: ["OK", "Open folder"],
      cancelId: 0,
    },
    { windowId: shell.firstWindow.id },
  );
  for (const { tempDirectoryPath, origin, unsent: names } of unsent) {
    saveOrigin(tempDirectoryPath, { ...origin, reported: [...(origin.reported ?? []), ...names] });
  }
  if (answer === 1) await openWithSystem(unsent.length === 1 ? unsent[0]!.tempDirectoryPath : folder);
}
