import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { appStarted } from "#shared/actions/windows.ts";
import { MainApplication } from "./application/main-application.ts";
import { handleShellEvents } from "./application/shell-events.ts";
import { startBackgroundProcess } from "./background-process.ts";

interface StartFacts {
  shell: DesktopShell;
  firstWindow: ShellWindow;
  userDataPath: string;
  args: string[];
}

/** Every part of the main process starts here, in the order in which they need each other. */
export function startApplication({ shell, firstWindow, userDataPath }: StartFacts): void {
  const { version } = JSON.parse(readFileSync(join(import.meta.dirname, "../package.json"), "utf8"));
  const app = new MainApplication(shell, { version, userDataPath, deeplink: null });
  app.store.dispatch(appStarted({ userDataPath, version }));
  startBackgroundProcess(app);
  handleShellEvents(app);
  void app.addPrimaryWindow(firstWindow);
}
