/*
 * Brings up the main process: it builds the application object, starts the long-running workflows
 * and the background process, and attaches the handlers for shell events, crashes, commands and
 * the menu. All of this happens without a pause, before the function first waits, which it does
 * for the first window. Only when that window is there does it report readiness, open a link from
 * the command line and begin the work that can come late.
 */
import { join } from "node:path";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { settleAbandonedRequests } from "#shared/actions/settle-abandoned-requests.ts";
import { appStarted } from "#shared/actions/windows.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { findDeeplinkArgument } from "#shared/links/deeplink.ts";
import { removeSentFiles } from "#shared/node/opened-file-origins.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { handleCommands } from "./application/commands.ts";
import { MainApplication } from "./application/main-application.ts";
import { handleShellEvents } from "./application/shell-events.ts";
import { windowRequests } from "./application/window-requests.ts";
import { startBackgroundProcess } from "./background-process.ts";
import { watchRequestedDialogs } from "./dialogs/requested-dialogs.ts";
import { detectBlackScreen } from "./guards/black-screen.ts";
import { serveCertificateStatus } from "./guards/certificate-status.ts";
import { startDiskSpaceGuard } from "./guards/start-disk-space-guard.ts";
import { browserThemeSource, syncSystemTheme } from "./guards/system-theme.ts";
import { registerLinks } from "./links/register-links.ts";
import { showApplicationMenu } from "./menu/application-menu.ts";
import { reportUnsentFiles } from "./opened-files/report-unsent-files.ts";
import { maybeStartAppUpdateManager } from "./updates/start-update-manager.ts";
import { handlePageCrashes } from "./windows/page-crashes.ts";
import { watchSettingsWindow } from "./windows/settings-window.ts";

interface StartFacts {
  shell: DesktopShell;
  environment: CollectedEnvironment;
  args: string[];
}

/** Starts all parts of the main process, in the order of their dependencies. */
export async function startApplication({ shell, environment, args }: StartFacts): Promise<void> {
  const { appVersion: version, userDataPath } = environment;
  // Found early because the application object needs it at construction; the link itself is opened
  // only at the end.
  const deeplink = findDeeplinkArgument(args);
  const app = new MainApplication(shell, {
    version,
    userDataPath,
    environment,
    deeplink,
  });
  const { store, runner } = app;
  // Dispatched before the workflows below start, so none of them can take this action.
  store.dispatch(appStarted({ userDataPath, version }));

  // Runs before the background process starts, so that requests are settled even if that process
  // is lost early.
  runner.run(keepRunning(settleAbandonedRequests));
  // The workflow gets a function and not a list, because windows open and close while it runs.
  runner.run(keepRunning(watchRequestedDialogs), (windowId: number) =>
    shell.windows.some(({ id }) => id === windowId),
  );
  runner.run(keepRunning(watchCrashReportUser));
  runner.run(keepRunning(serveCertificateStatus));
  startBackgroundProcess(app);
  app.nodeProcessOrchestrator.watchProcesses();
  app.nodeProcessOrchestrator.connectPages(shell.pages);
  shell.beforeExit(async () => removeSentFiles(join(userDataPath, OPENED_FILES_FOLDER)));
  shell.beforeExit(() => app.nodeProcessOrchestrator.closeAllProcesses());
  shell.beforeExit(() => app.nodeProcessOrchestrator.untilUploadsEnd());
  handleShellEvents(app);
  handlePageCrashes(app);
  handleCommands(app);
  runner.run(syncSystemTheme, browserThemeSource(shell));
  // Passed as a function so that the workflow reads the present value and not the one at start.
  runner.run(detectBlackScreen, shell, () => app.isClosing);
  runner.run(keepRunning(watchSettingsWindow), app);
  // Each kind of request has a workflow of its own, so one that is waiting does not hold up the
  // others.
  for (const serve of windowRequests) runner.run(keepRunning(serve), app);
  showApplicationMenu(app);
  startDiskSpaceGuard(app);
  // Not awaited, so that the update manager cannot delay the first window.
  void maybeStartAppUpdateManager(app);

  // Without a window, the function ends here: no ready message is sent and the link is not opened,
  // but everything started above keeps running.
  if (!(await app.firstWindow)) {
    console.error("The window could not be shown. The crash reports in the user-data folder say more.");
    return;
  }
  // A parent process, such as the start benchmark, may be waiting for this message.
  process.send?.("ready");
  // Waits for the first window, which is certain to exist at this point.
  if (deeplink) app.tryHandleDeeplink(deeplink);
  // Neither this nor the report of unsent files is awaited, so the start counts as finished before
  // they are.
  void registerLinks(environment);
  void reportUnsentFiles(app);
}
