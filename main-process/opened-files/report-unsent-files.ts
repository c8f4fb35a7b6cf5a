/*
 * Looks through the folder of opened files for unsent changes, lists them in one warning and then
 * marks them as reported. The mark is stored with the origin of each file, so it lasts beyond this
 * run.
 */
import { join } from "node:path";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { openWithSystem } from "#native/desktop-shell/opener.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { findOpenedFiles, saveOrigin } from "#shared/node/opened-file-origins.ts";
import type { MainApplication } from "../application/main-application.ts";

/** Names the edited files that their hosts do not have, also those saved after the program had ended. Called at its start. */
export async function reportUnsentFiles({ shell, options }: MainApplication): Promise<void> {
  const folder = join(options.environment.userDataPath, OPENED_FILES_FOLDER);
  // A file is left out once its own name is in `reported`.
  const unsent = findOpenedFiles(folder).filter(
    ({ origin, isUnsent }) => isUnsent && !origin.reported?.includes(origin.filename),
  );
  if (unsent.length === 0) return;
  const answer = await showMessageBox(
    shell,
    {
      type: "warning",
      title: "Changes were not sent",
      message: "These edited files have not reached their hosts:",
      detail: unsent
        .map(({ origin: { filename, hostName, remotePath } }) => `${filename} (${hostName}: ${remotePath})`)
        .join("\n"),
      buttons: ["OK", "Open folder"],
      cancelId: 0,
    },
    { windowId: shell.firstWindow.id },
  );
  // Written only after the message box has been answered. If the program ends before that, the
  // files are listed again at the next start.
  for (const { tempDirectoryPath, origin } of unsent)
    saveOrigin(tempDirectoryPath, { ...origin, reported: [origin.filename] });
  // The answer is the index of the button, so 1 is "Open folder". A single file opens its own
  // folder, several open the common one.
  if (answer === 1) await openWithSystem(unsent.length === 1 ? unsent[0]!.tempDirectoryPath : folder);
}
