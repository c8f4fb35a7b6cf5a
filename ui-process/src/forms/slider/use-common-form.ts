import { useLayoutEffect, useMemo } from "react";
import type { Init } from "#shared/records/base-entity.ts";
import { showVaultOf } from "../../vaults/index.ts";
import { findFormType, isGenerationForm } from "../form-types.ts";
import type { FormRules } from "../saving/form-saver.ts";
import type { FormEntity } from "../saving/stored-records.ts";
import { type EntityForm, useEntityForm } from "../saving/use-entity-form.ts";
import { useWindowStore } from "../saving/use-window-store.ts";
import { createSaver } from "../saving/window-saver.ts";
import {
  entityByPreviewSelector,
  formByIdSelector,
  previewByPageSelectors,
} from "./form-preview-selectors.ts";
import { keepOpenForm } from "./keep-open-form.ts";
import { findOpenForm } from "./open-forms.ts";
import { useInitialFormId, usePageSliderContext } from "./page-context.ts";

interface CommonFormOptions<Entity> {
  /** Its row in the table of form types says how the record is stored. */
  formType: string;
  entityClass: new (fields: object) => Entity;
  isValidForSaving: (entity: Entity) => boolean;
  /** What a new record starts from, below the preview that it was opened with. */
  defaultValues?: Init<Entity>;
  /** Called once, after the first save of a new record. */
  handleEntitySaved?: (result: { savedEntity: Entity; originalEntity: Entity }) => void;
  /** Completes a new record when it is saved on request. */
  prefill?: (entity: Entity) => Entity;
  isManualSavingForm?: boolean;
  /** Without it, the form that the page shows when this one mounts. */
  formId?: string;
}

interface CommonForm<Entity extends FormEntity> extends EntityForm<Entity> {
  /**
   * Gives the stored record, or nothing when none was stored. Every change starts an autosave by itself: call this
   * to await it, or with `useAutosave: false` to save at once. A manual form saves at once.
   */
  handleSubmit: (options?: { useAutosave?: boolean }) => Promise<Entity | undefined>;
}

/** The form of a page's panel. It edits the record that the panel was opened on, and the grid shows its values. */
export function useCommonForm<Entity extends FormEntity>(
  options: CommonFormOptions<Entity>,
): CommonForm<Entity> {
  const { formType, handleEntitySaved } = options;
  const windowStore = useWindowStore();
  const page = usePageSliderContext();
  const initialFormId = useInitialFormId();
  const formId = options.formId ?? initialFormId;

  const { save, savesEdits } = (!isGenerationForm(formType) && findFormType(formType)) || {};
  const rules: FormRules<Entity> = {
    EntityClass: options.entityClass,
    saveEntity: save && ((entity, edit) => save(windowStore.runner, entity, edit)),
    savesEdits,
    isAutosave: save !== undefined && !options.isManualSavingForm,
    getIsValidForSaving: options.isValidForSaving,
    prefill: options.prefill,
    onNewEntityCreated(savedEntity, originalEntity) {
      // What is made from inside another record's form is shown there, and needs no card.
      const isRoot = previewByPageSelectors[page].rootFormId(windowStore.store.getState()) === formId;
      if (isRoot) showVaultOf(windowStore.store, savedEntity);
      handleEntitySaved?.({ savedEntity, originalEntity });
    },
  };

  const saver = useMemo(() => {
    const state = windowStore.store.getState();
    const initial = entityByPreviewSelector(state, { page, formId }) ?? {
      ...options.defaultValues,
      ...formByIdSelector(state, { page, formId })?.preview,
      ...previewByPageSelectors[page].rootFormVault(state),
    };
    return findOpenForm<Entity>(formId) ?? createSaver(windowStore, initial, rules);
  }, [windowStore, page, formId]);
  saver.rules = rules;
  useLayoutEffect(
    () => keepOpenForm(windowStore, { page, formId }, saver),
    [windowStore, page, formId, saver],
  );

  return {
    ...useEntityForm(saver),
    handleSubmit: ({ useAutosave = true } = {}) =>
      useAutosave && rules.isAutosave ? saver.whenSaved() : saver.saveFormInstantly().catch(() => undefined),
  };
}
