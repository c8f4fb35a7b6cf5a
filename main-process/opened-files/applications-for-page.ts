import { isAbsolute } from "node:path";
import { chooseFiles } from "#native/desktop-shell/dialogs.ts";
import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import { openWithApplication, openWithSystem } from "#native/desktop-shell/opener.ts";
import type { Applications } from "#shared/bridge-modules.ts";
import type { MainApplication } from "../application/main-application.ts";

/** Applications have no extension on Linux, and are folders on macOS. */
const applicationChoices: Record<string, Partial<FileChoice>> = {
  mac: {
    defaultPath: "/Applications",
    chooses: "folders",
    filters: [{ name: "Applications", extensions: ["app"] }],
  },
  win: { defaultPath: process.env.ProgramFiles, filters: [{ name: "Applications", extensions: ["exe"] }] },
  linux: { defaultPath: "/usr/bin" },
};

/** Lets the page of one window open files in the user's applications. */
export function applicationsForPage(app: MainApplication, windowId: number): Applications {
  return {
    async chooseApplication() {
      const choice: FileChoice = {
        kind: "open",
        title: "Choose an application",
        buttonLabel: "Choose",
        ...applicationChoices[app.options.environment.platform],
      };
      return (await chooseFiles(app.shell, choice, { windowId }))?.[0];
    },
    async openFile(path, appPath) {
      // Anything else could be taken for an option or an address.
      if (!isAbsolute(path)) throw new Error(`"${path}" is not an absolute path`);
      if (appPath) return (await openWithApplication(appPath, path)) ? "opened" : "applicationNotFound";
      await openWithSystem(path);
      return "opened";
    },
  };
}
