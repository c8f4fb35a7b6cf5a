import { deactivateHistoryByWindowId } from "#shared/actions/entities.ts";
import { windowBlurred, windowFocused } from "#shared/actions/windows.ts";
import { findDeeplinkArgument } from "#shared/links/deeplink.ts";
import { logger } from "#shared/logger/logger.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import type { MainApplication } from "./main-application.ts";

/** Handles window events and later launches of the program. */
export function handleShellEvents(app: MainApplication): void {
  const { shell, store } = app;

  const handleClosed = (id: number) => {
    store.dispatch(deactivateHistoryByWindowId(id));
    const isWithoutWindow = shell.windows.every((window) => window.id === settingsWindowId);
    const staysOpen = process.platform === "darwin" && isAuthorizedSelector(store.getState());
    if (!isWithoutWindow || staysOpen) return;
    logger.info("All windows has been closed.");
    void shell.quit();
  };
  for (const { id, closed } of shell.windows) void closed.then(() => handleClosed(id));
  shell.on("windowCreated", ({ id, closed }) => void closed.then(() => handleClosed(id)));

  shell.on("windowFocused", (id) => void store.dispatch(windowFocused(id)));
  shell.on("windowBlurred", (id) => void store.dispatch(windowBlurred(id)));

  shell.onSecondInstance((args) => {
    if (args.includes("--new-window")) return void app.openNewPrimaryWindow("Dock");
    app.showAllWindows();
    app.tryHandleDeeplink(findDeeplinkArgument(args));
  });

  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => void shell.quit());
}
