import { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { getPagesFolder } from "./pages-folder.ts";
import { takeUserDataPath } from "./user-data-path.ts";
import { primaryWindowOptions } from "./windows/primary-window-options.ts";
import { WindowStateKeeper } from "./windows/window-state-keeper.ts";

/** Makes this process the one instance, or hands its arguments to the one that runs. */
export async function start(args: string[]): Promise<void> {
  const userDataPath = takeUserDataPath(args);
  const shell = await DesktopShell.start({
    userDataPath,
    args,
    pagesFolder: getPagesFolder,
    firstWindowId: settingsWindowId + 1,
    hasDebuggingPort: process.env.VELLMAR_DEBUGGING_PORT === "1",
  });
  if (!shell) process.exit(0);

  // The browser takes longest to come up, so it starts while our own modules load.
  const firstWindow = shell.openWindow(primaryWindowOptions(new WindowStateKeeper(userDataPath).savedBounds));
  const { startApplication } = await import("./start-application.ts");
  startApplication({ shell, firstWindow, userDataPath, args });
}
