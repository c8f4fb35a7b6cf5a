import { buildEntityLocalPath } from "#shared/records/local-path.ts";
import type { FormSaver } from "../saving/form-saver.ts";
import type { FormEntity } from "../saving/stored-records.ts";
import { connectSaver, type WindowStore } from "../saving/window-saver.ts";
import { type FormAddress, formByIdSelector, previewByPageSelectors } from "./form-preview-selectors.ts";
import { updateFormPreview } from "./form-preview-state.ts";
import { savers } from "./open-forms.ts";

/** Ties a saver to its form in the window's state, for as long as that form is there. */
export function keepOpenForm<Entity extends FormEntity>(
  windowStore: WindowStore,
  form: FormAddress,
  saver: FormSaver<Entity>,
): void {
  const { store } = windowStore;
  const findRecord = () => formByIdSelector(store.getState(), form);
  if (savers.has(form.formId) || !findRecord()) return;
  savers.set(form.formId, saver);

  const stopReporting = saver.state.subscribe(() => {
    const record = findRecord();
    if (!record) return;
    const { editableEntity: entity, savingStatus } = saver.state.get();
    const entityLocalPath =
      entity.local_id === null
        ? record.entityLocalPath
        : buildEntityLocalPath(entity.entityName, entity.local_id);
    store.dispatch(
      updateFormPreview({ ...form, entityLocalPath, savingStatus, preview: structuredClone(entity) }),
    );
  });

  const selectVault = previewByPageSelectors[form.page].rootFormVault;
  let vault = selectVault(store.getState());
  const stopWatching = store.subscribe(() => {
    if (!findRecord()) return close();
    const before = vault;
    vault = selectVault(store.getState());
    if (vault && vault !== before) saver.presetFields(vault);
  });

  const disconnect = connectSaver(windowStore, saver);
  function close(): void {
    savers.delete(form.formId);
    stopReporting();
    stopWatching();
    disconnect();
    saver.discard();
  }
}
