import { bootData } from "#page-bridge/boot-data.ts";
import { mainLink } from "#page-bridge/main-link.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { createReplica, type Replica } from "#shared/relay/create-replica.ts";
import { createRootReducer } from "#shared/state/root-reducer.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { watchShortcutsInUI } from "../../base/shortcuts/watch-shortcuts.ts";
import { slider } from "../../base/window/slider.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { commandPalette } from "../../command-palette/palette-state.ts";
import { connectionFlowSteps } from "../../connection-flow/flow-steps-state.ts";
import { identityPromotion } from "../../credentials/suggestion/identity-promo-state.ts";
import { pageSliderFormPreview } from "../../forms/slider/form-preview-state.ts";
import { sftpSlices } from "../../sftp/sftp-slices.ts";
import { watchUiChanges } from "./watch-ui-changes.ts";

/** Adds the slices that only this window has. */
const reducer = createRootReducer({
  identityPromotion,
  commandPalette,
  connectionFlowSteps,
  pageSliderFormPreview,
  slider,
  ...sftpSlices,
});

/** The shared state as this window holds it, with its own part. */
export type UiState = ReturnType<typeof reducer>;
export type StoreForUi = Pick<Replica<UiState>, "runner" | "store">;

declare global {
  /** For debugging and testing a running window. */
  var storeForUi: StoreForUi;
}

/** The workflows that live as long as a window, whatever it shows. */
const windowWorkflows = { watchCrashReportUser, watchUiChanges, watchShortcutsInUI };

interface NewStoreForUi extends StoreForUi {
  /**
   * Starts the window's own named workflows and only then follows the main process, so that none misses an action.
   * Resolves once the state is up to date.
   */
  start: (workflows: Record<string, () => Workflow>) => Promise<void>;
}

/** Builds this window's copy of the state. */
export function createStoreForUi(): NewStoreForUi {
  const boot = { windowId: windowId(), state: bootData.state };
  const { runner, store, follow } = createReplica(mainLink, boot, reducer);
  dialogPromisify.setContexts(runner, store);
  globalThis.storeForUi = { runner, store };
  return {
    runner,
    store,
    start(workflows) {
      for (const [name, workflow] of Object.entries({ ...windowWorkflows, ...workflows })) {
        runner.run(keepRunning(workflow, name));
      }
      return follow();
    },
  };
}
