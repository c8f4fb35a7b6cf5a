import "../../kit/stylesheet.css";
import "./window.css";
import { type ReactNode, useLayoutEffect } from "react";
import { createRoot } from "react-dom/client";
import { bootData } from "#page-bridge/boot-data.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import "../dialogs/expose-dialogs.ts";
import { reportColorScheme, reportFocus, shell } from "../../base/desktop/shell.ts";
import { CommonProviders } from "../../base/window/common-providers.tsx";
import { firstView } from "../../base/window/first-view.ts";
import { drawDesktopParts } from "../desktop-parts/desktop-parts.tsx";
import { DialogsManager } from "../dialogs/dialogs-manager.tsx";
import { suppressBrowserHabits } from "./browser-habits.ts";
import { createStoreForUi, type StoreForUi } from "./create-store-for-ui.ts";
import { setupUncaughtExceptionsHandlers } from "./uncaught-exceptions.ts";
import { ViewFailure } from "./view-failure.tsx";
import { watchFullScreenMode } from "./watch-full-screen-mode.ts";

interface WindowContent {
  view: ReactNode;
  /** The workflows that run as long as the window is open, by name. */
  workflows: Record<string, () => Workflow>;
}

/** Starts everything that a window needs whatever it shows, then shows its content. */
export async function openWindow(createContent: (replica: StoreForUi) => WindowContent): Promise<void> {
  setupUncaughtExceptionsHandlers();
  suppressBrowserHabits();
  document.body.classList.add(bootData.environment.platform);
  const { start, ...replica } = createStoreForUi();
  const { view, workflows } = createContent(replica);
  const isCurrent = start(workflows);
  reportFocus();
  reportColorScheme();
  watchFullScreenMode();

  // The user's records have mostly arrived by now. Drawn without them, the first view would be drawn twice.
  await isCurrent;
  const root = createRoot(document.querySelector("#root")!, {
    onUncaughtError(error) {
      logger.exception("The view of a window has failed", error);
      void shell.failed(error);
      root.render(<ViewFailure />);
    },
  });
  root.render(
    <CommonProviders {...replica}>
      {view}
      <DialogsManager />
      <ReportReady />
    </CommonProviders>,
  );
  // React draws both in the order of these calls, and nobody needs a menu before the window's own view.
  drawDesktopParts();
}

/** Rendered last, so that everything before it is on the page when its effect runs. */
function ReportReady() {
  useLayoutEffect(() => {
    firstView.resolve();
    void shell.ready();
  }, []);
  return null;
}
