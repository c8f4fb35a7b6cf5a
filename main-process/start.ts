import { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import type { ShowMessageBox } from "#native/desktop-shell/message-box.ts";
import { collectInfoAboutEnvironment } from "#shared/environment/collect-environment.ts";
import { provideEnvironment } from "#shared/environment/environment.ts";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { logger } from "#shared/logger/logger.ts";
import { startCrashReporting } from "#shared/logger/start-crash-reporting.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { getAppFacts } from "./app-facts.ts";
import { DiskSpaceGuard } from "./guards/disk-space-guard.ts";
import { getPagesFolder } from "./pages-folder.ts";
import { takeUserDataPath } from "./user-data-path.ts";
import { primaryWindowOptions } from "./windows/primary-window-options.ts";
import { WindowStateKeeper } from "./windows/window-state-keeper.ts";

/** What crash reports get to reach the disk when the program ends. */
const REPORTS_PATIENCE_MS = 2000;

/** Makes this process the one instance, or hands its arguments to the one that runs. */
export async function start(args: string[]): Promise<void> {
  const userDataPath = takeUserDataPath(args);
  startCrashReporting("main", userDataPath);
  const environment = collectInfoAboutEnvironment(getAppFacts(userDataPath));
  provideEnvironment(() => environment);
  if (process.env.VELLMAR_DEVELOPER_TOOLS) allowAllToggles();
  const shell = await DesktopShell.start({
    userDataPath,
    args,
    pagesFolder: getPagesFolder,
    firstWindowId: settingsWindowId + 1,
    hasDebuggingPort: process.env.VELLMAR_DEBUGGING_PORT === "1",
  });
  if (!shell) process.exit(0);
  shell.beforeExit(() => logger.flush(REPORTS_PATIENCE_MS));

  const showBox: ShowMessageBox = (box, place) => showMessageBox(shell, box, place);
  await DiskSpaceGuard.blockLaunchForCriticalDiskSpace({ userDataPath, shell, showMessageBox: showBox });

  shell.on("browserGone", (lastWords) => {
    console.error(`The browser that shows the windows has ended, so Vellmar ends, too.\n${lastWords}`);
    logger.exception("The browser has ended by itself", new Error("The browser has ended by itself"));
    void shell.quit();
  });
  // The browser takes longest to come up, so it starts while our own modules load.
  const firstWindow = shell.openWindow(primaryWindowOptions(new WindowStateKeeper(userDataPath).savedBounds));
  const pagesAreBuilt = getPagesFolder();
  const { startApplication } = await import("./start-application.ts");
  await Promise.all([pagesAreBuilt, startApplication({ shell, firstWindow, environment, args })]);
}
