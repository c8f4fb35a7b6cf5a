import { rm } from "node:fs/promises";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";

/** Tells the user that nothing can be stored in the data folder, then ends the program and removes the temporary one. */
export async function endForUnusableFolder(
  shell: DesktopShell,
  { unusableFolder, temporaryFolder }: { unusableFolder: string; temporaryFolder: string },
): Promise<never> {
  const detail = `The folder ${unusableFolder} is on a read-only file system, or belongs to another user. Make it writable, or name another folder with --user-data-dir.`;
  console.error(`Vellmar cannot store its data. ${detail}`);
  await shell.firstWindow.close();
  await showMessageBox(shell, {
    type: "warning",
    title: "Vellmar cannot start",
    message: "Vellmar cannot store its data",
    detail,
    buttons: ["OK"],
  });
  await shell.close();
  await rm(temporaryFolder, { recursive: true, force: true });
  process.exit(1);
}
