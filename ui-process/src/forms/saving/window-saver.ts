/*
 * Ties a form saver to the Redux state and the life of its window. Creating a saver only hands it
 * lookups into the state; connecting it adds the listeners that make it follow stored changes,
 * flush, discard or hold up closing. The function that connecting returns must be called when the
 * form goes, or the listeners outlive it.
 */
import { logout } from "#shared/actions/account.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { Dispose } from "#shared/dispose.ts";
import { currentPathSelector } from "#shared/state/navigation.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { guardClosing } from "../../base/window/closing-guards.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import { type FormRules, FormSaver } from "./form-saver.ts";
import { withOwnCredentials } from "./own-credentials.ts";
import { repairReferences } from "./repair-references.ts";
import { type FormEntity, getStoredEntity } from "./stored-records.ts";

export interface WindowStore {
  store: StoreForUi["store"];
  runner: WorkflowRunner;
}

/** A saver on the records that this window's state holds. */
export function createSaver<Entity extends FormEntity>(
  { store }: WindowStore,
  initial: object,
  rules: FormRules<Entity>,
): FormSaver<Entity> {
  // Each callback reads the state when it is called, so a long-open form sees current records and
  // rights.
  return new FormSaver(initial, rules, {
    getStored: (entity) => getStoredEntity(store.getState(), entity),
    repair: (edited, base) => repairReferences(store.getState(), edited, base),
    // An editable record must come back as the same object: the saver takes any other object for a
    // partial save.
    getSavable: (entity) =>
      canEditVaultDataSelector(store.getState(), entity)
        ? entity
        : withOwnCredentials(getStoredEntity(store.getState(), entity), entity),
  });
}

/**
 * Lets a saver follow the stored copy, and save at once when its screen is left or its window closes. What it cannot
 * save makes the window ask first.
 */
export function connectSaver<Entity extends FormEntity>(
  { store, runner }: WindowStore,
  saver: FormSaver<Entity>,
): Dispose {
  let path = currentPathSelector(store.getState());
  const unsubscribe = store.subscribe(() => {
    // This comes before the flush below, so a record that has just been deleted is discarded and
    // not stored anew.
    saver.followStoredCopy();
    const before = path;
    path = currentPathSelector(store.getState());
    if (path !== before) saver.flush();
  });
  const stopListening = listenToActions(runner, logout.success.type, () => saver.discard());
  const onPageHide = () => saver.flushBeforeUnload();
  window.addEventListener("pagehide", onPageHide);
  const stopGuarding = guardClosing(() =>
    saver.needsUser ? "What was typed into the open form is not saved yet." : undefined,
  );
  // Catches up with changes made between creating the saver and subscribing.
  saver.followStoredCopy();
  return () => {
    unsubscribe();
    stopListening();
    stopGuarding();
    window.removeEventListener("pagehide", onPageHide);
  };
}
