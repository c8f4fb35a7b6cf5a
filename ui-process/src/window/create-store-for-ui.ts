import { createReplica, type Replica } from "#shared/relay/create-replica.ts";
import { bootData } from "../../../page-bridge/boot-data.ts";
import { mainLink } from "../../../page-bridge/main-link.ts";
import { watchShortcutsInUI } from "../shortcuts/watch-shortcuts.ts";
import { watchUiChanges } from "./watch-ui-changes.ts";
import { windowId } from "./window-identity.ts";

export type StoreForUi = Pick<Replica, "runner" | "store">;

declare global {
  /** For whoever looks into a running window, or tests it. */
  var storeForUi: StoreForUi;
}

/** The workflows that live as long as a window, whatever it shows. */
const windowWorkflows = [watchUiChanges, watchShortcutsInUI];

/** Builds this window's copy of the state, which follows the main process from now on. */
export function createStoreForUi(): StoreForUi {
  const { runner, store, follow } = createReplica(mainLink, { windowId: windowId(), state: bootData.state });
  for (const workflow of windowWorkflows) runner.run(workflow);
  follow();
  globalThis.storeForUi = { runner, store };
  return { runner, store };
}
