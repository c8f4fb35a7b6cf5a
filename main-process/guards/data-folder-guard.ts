import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { explainFailure, failureOf, hasCode } from "#shared/failure.ts";
import type { UnusableFolder } from "../launch-program.ts";

/** Tells the user why the program cannot use their data folder, then ends it. */
export async function endForUnusableFolder(
  shell: DesktopShell,
  { path, reason }: UnusableFolder,
): Promise<never> {
  // A start with an administrator's rights leaves single files that the user may not open.
  const refused =
    hasCode(reason, "EACCES", "EROFS") && (failureOf<NodeJS.ErrnoException>(reason).path ?? path);
  const problem = refused
    ? `${refused} is on a read-only file system, or belongs to another user. Make ${path} writable with all that it holds`
    : `${explainFailure(reason).replace(/\.$/, "")}. Change that for ${path}`;
  const detail = `${problem}, or name another folder with --user-data-dir.`;
  console.error(`Vellmar cannot store its data. ${detail}`);
  // Else a Ctrl+C would leave the temporary folder behind.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => void shell.exit(1));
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
