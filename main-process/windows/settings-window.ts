import { put, select, take, takeEvery, takeLatest } from "typed-redux-saga";
import { openKeyloomFromDeepLink } from "#shared/actions/deep-links.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { navigateSettings, openSettingsWindow } from "#shared/state/navigation.ts";
import { setSettingsOpenState } from "#shared/state/ui.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import type { MainApplication } from "../application/main-application.ts";
import { AppWindow } from "./app-window.ts";
import { fitToScreen, placeByFocusedWindow } from "./placement.ts";

const size = { width: 1100, height: 680 };

/** Shows the settings window on demand. A browser has no hidden windows, so it is created each time. */
export function* watchSettingsWindow(app: MainApplication): Workflow {
  let window: AppWindow | undefined;
  yield* takeEvery(openSettingsWindow.type, function* ({ payload }: ReturnType<typeof openSettingsWindow>) {
    const isAuthorized = yield* select(isAuthorizedSelector);
    if (!isAuthorized) return;
    if (window) {
      if (app.shell.focusedWindow?.id !== settingsWindowId) window.moveToFocusedWindow();
      window.show();
    } else {
      window = openWindow(app);
      void window.closed.then(() => {
        window = undefined;
        app.store.dispatch(setSettingsOpenState(false));
        app.store.dispatch(navigateSettings());
      });
      // The new page starts too late to see the action that opened it.
      if (payload) app.store.dispatch(navigateSettings(payload));
    }
    app.store.dispatch(setSettingsOpenState(true));
  });
  yield* takeLatest(openKeyloomFromDeepLink, function* () {
    // The link may have started the program.
    while (!(yield* select(isAuthorizedSelector))) yield* take("*");
    yield* put(openSettingsWindow("/keyloom"));
  });
}

function openWindow(app: MainApplication): AppWindow {
  const { focusedWindow, windows } = app.shell;
  const screen = windows.find(({ workArea }) => workArea)?.workArea;
  const options = {
    page: "ui-process/src/settings-process/main.html",
    query: { type: "preferences" },
    bounds: placeByFocusedWindow(focusedWindow, size, size) ?? fitToScreen(size, screen),
  };
  const shellWindow = app.shell.openWindow(options, settingsWindowId);
  const window = new AppWindow(shellWindow, { ...app.windowServices, type: "preferences" });
  window.load().catch(() => window.destroy());
  return window;
}
