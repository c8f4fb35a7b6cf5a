import { take } from "typed-redux-saga";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { showOnboarding } from "#shared/state/navigation.ts";

/** A shorter run proves nothing: the user may have started the program by mistake. */
const SHORTEST_RUN_MS = 5000;
const SHORT_RUN_MS = 60_000;
const REPORT_PATIENCE_MS = 5000;

const startDialogs = ["SignInScreen", "DecryptionKeyNotFoundDialog", "BlockAccess"];

class BlackScreenMode extends Error {
  override name = "BlackScreenMode";
}

/** Reports a run in which the windows had nothing to show until the user gave up. */
export function* detectBlackScreen(shell: DesktopShell, isClosing: () => boolean): Workflow {
  const startedAt = Date.now();
  const reportAtQuit = () => {
    const duration = Date.now() - startedAt;
    if (isClosing() || duration < SHORTEST_RUN_MS) return;
    const kind = duration < SHORT_RUN_MS ? "Short-lived Black Screen Mode" : "Black Screen Mode";
    logger.exception(`${kind} detected`, new BlackScreenMode());
    shell.beforeExit(() => logger.flush(REPORT_PATIENCE_MS));
  };
  shell.once("willQuit", reportAtQuit);
  yield* take(showsSomething);
  shell.off("willQuit", reportAtQuit);
}

function showsSomething(action: Action): boolean {
  return (
    showOnboarding.request.match(action) ||
    (setAuthorized.match(action) && action.payload) ||
    (showDialogImpl.request.match(action) && startDialogs.includes(action.payload.dialog))
  );
}
