/*
 * Brings the main process up in a fixed order: crash reporting, the shared environment, the
 * desktop shell with its pages, two guards, and at last the application. The guards are awaited
 * one after the other, so the application does not start while one of them is still at work. Both
 * get the shell, since they may have to talk to the user.
 */
import { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { provideEnvironment } from "#shared/environment/environment.ts";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { logger } from "#shared/logger/logger.ts";
import { collectInfoAboutEnvironment } from "#shared/node/collect-environment.ts";
import { reachDistantHosts } from "#shared/node/reach-distant-hosts.ts";
import { startCrashReporting } from "#shared/node/start-crash-reporting.ts";
import { COMPLETIONS_PATH } from "#shared/terminal/completion-spec.ts";
import { getAppFacts } from "./app-facts.ts";
import { getCompletionFolder } from "./completion-data/completion-folder.ts";
import { endForUnusableFolder } from "./guards/data-folder-guard.ts";
import { DiskSpaceGuard } from "./guards/disk-space-guard.ts";
import type { ProgramLaunch } from "./launch-program.ts";
import { getPagesFolder } from "./pages-folder.ts";
import { startApplication } from "./start-application.ts";
import { getFrameOrigins } from "./windows/frame-origins.ts";

/** How long crash reports may take to reach the disk when the program exits. */
const REPORTS_PATIENCE_MS = 2000;

export async function start(launched: ProgramLaunch): Promise<void> {
  const { userDataPath, args } = launched.options;
  startCrashReporting("main", userDataPath);
  reachDistantHosts();
  // The facts are collected once, and every later reader gets this same object, as does the
  // application below.
  const environment = collectInfoAboutEnvironment(getAppFacts(userDataPath));
  provideEnvironment(() => environment);
  if (process.env.VELLMAR_DEVELOPER_TOOLS) allowAllToggles();

  const shell = new DesktopShell(launched, getPagesFolder);
  shell.pages.getFrameOrigins = getFrameOrigins;
  shell.pages.mount(COMPLETIONS_PATH, getCompletionFolder);
  shell.beforeExit(() => logger.flush(REPORTS_PATIENCE_MS));
  // The last words go to the console alone; the logged error has a fixed text. Both are written
  // before the exit with code 1 begins.
  shell.on("browserGone", (lastWords) => {
    console.error(`The browser that shows the windows has ended, so Vellmar ends, too.\n${lastWords}`);
    logger.exception("The browser has ended by itself", new Error("The browser has ended by itself"));
    void shell.quit(1);
  });
  if (launched.unusableFolder) await endForUnusableFolder(shell, launched.unusableFolder);
  await DiskSpaceGuard.blockLaunchForCriticalDiskSpace({
    userDataPath,
    shell,
    async showMessageBox(box) {
      // The first window is closed before the box opens. If closing fails, the box is not shown
      // and the guard gets the rejection.
      await shell.firstWindow.close();
      return showMessageBox(shell, box);
    },
  });
  // The background process comes first, since the windows wait for what it reads.
  await Promise.all([startApplication({ shell, environment, args }), getPagesFolder()]);
}
