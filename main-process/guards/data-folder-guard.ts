import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";

/** Tells the user that nothing can be stored in their data folder, then ends the program. */
export async function endForUnusableFolder(shell: DesktopShell, folder: string): Promise<never> {
  const detail = `The folder ${folder} is on a read-only file system, or belongs to another user. Make it writable, or name another folder with --user-data-dir.`;
  console.error(`Vellmar cannot store its data. ${detail}`);
  await shell.firstWindow.close();
  await showMessageBox(shell, {
    type: "warning",
    title: "Vellmar cannot start",
    message: "Vellmar cannot store its data",
    detail,
    buttons: ["OK"],
  });
  return shell.exit(1);
}
