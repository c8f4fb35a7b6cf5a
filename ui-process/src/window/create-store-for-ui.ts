import { createReplica, type Replica } from "#shared/relay/create-replica.ts";
import { bootData, mainLink } from "../../../page-bridge/main-link.ts";
import { windowId } from "./window-identity.ts";

export type StoreForUi = Pick<Replica, "runner" | "store">;

declare global {
  var storeForUi: StoreForUi;
}

/** Builds this window's copy of the state, which follows the main process from now on. */
export function createStoreForUi(): StoreForUi {
  const { runner, store, follow } = createReplica(mainLink, { windowId: windowId(), state: bootData.state });
  follow();
  // For whoever looks into a running window, or tests it.
  globalThis.storeForUi = { runner, store };
  return { runner, store };
}
