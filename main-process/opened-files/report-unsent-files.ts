import { join } from "node:path";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { openWithSystem } from "#native/desktop-shell/opener.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { findSentFiles, findUnsentFiles, saveOrigin } from "#shared/node/opened-file-origins.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openedFileLeft } from "./watch-left-files.ts";

/** Names the edited files that the program could not send to their hosts before it last ended. Called at its start. */
export async function reportUnsentFiles({ shell, store, options }: MainApplication): Promise<void> {
  const folder = join(options.environment.userDataPath, OPENED_FILES_FOLDER);
  // After a crash, applications may still have the others open, and save them.
  for (const { tempDirectoryPath } of findSentFiles(folder))
    store.dispatch(openedFileLeft(tempDirectoryPath));
  const unsent = findUnsentFiles(folder).filter(({ origin }) => !origin.isReported);
  if (unsent.length === 0) return;
  const answer = await showMessageBox(
    shell,
    {
      type: "warning",
      title: "Changes were not sent",
      message: "When Vellmar ended, these edited files had not reached their hosts:",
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
  for (const { tempDirectoryPath, origin } of unsent) {
    saveOrigin(tempDirectoryPath, { ...origin, isReported: true });
  }
  if (answer === 1) await openWithSystem(unsent.length === 1 ? unsent[0]!.tempDirectoryPath : folder);
}
