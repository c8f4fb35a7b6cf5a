import type { Store } from "@reduxjs/toolkit";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";

/** What the live objects of a shared session need of their window. */
export interface SharingContext {
  store: Pick<Store<UiState>, "getState" | "dispatch" | "subscribe">;
  runner: WorkflowRunner;
}
