import { existsSync } from "node:fs";
import { join } from "node:path";
import { chooseFiles } from "#native/desktop-shell/dialogs.ts";
import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import type { MainApplication } from "../application/main-application.ts";

/** Asks for a file to import, beginning in the user's SSH folder. Resolves to undefined if they cancel. */
export async function chooseSshFile(
  app: MainApplication,
  windowId: number,
  title: string,
): Promise<string | undefined> {
  const sshFolder = join(app.options.environment.homePath, ".ssh");
  const choice: FileChoice = {
    kind: "open",
    title,
    buttonLabel: "Import",
    showsHidden: true,
    ...(existsSync(sshFolder) && { defaultPath: sshFolder }),
  };
  return (await chooseFiles(app.shell, choice, { windowId }))?.[0];
}
