import { type ChangeEvent, useMemo } from "react";
import { useSelector } from "react-redux";
import type { Init } from "#shared/records/base-entity.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { useViewState } from "../../base/events/view-state.ts";
import { type FieldChange, type FieldPath, getFieldValue, withFieldValue } from "./field-paths.ts";
import type { FormSaver } from "./form-saver.ts";
import type { FormEntity } from "./stored-records.ts";
import { useRegister } from "./use-register.ts";

/** What every form hook gives, so that a form's body is written once whoever saves it. */
export type EntityForm<Entity extends FormEntity> = ReturnType<typeof useEntityForm<Entity>>;

/** Shows a saver to a view. */
export function useEntityForm<Entity extends FormEntity>(saver: FormSaver<Entity>) {
  const state = useViewState(saver.state);
  const { editableEntity, baseEntity, markedFields } = state;
  const { register, focusRequiredFields } = useRegister();
  const isDisabled = useSelector(
    (root: RootState) => baseEntity.local_id !== null && !canEditVaultDataSelector(root, baseEntity),
  );
  const { hasUnsavedChanges } = saver;

  const operations = useMemo(() => {
    const edited = () => saver.state.get().editableEntity;
    const updateFieldValues = (changes: readonly FieldChange<Entity>[]) =>
      saver.applyFormChanges(
        changes.reduce<object>((all, each) => withFieldValue(all, each.fieldName, each.fieldValue), edited()),
      );
    const saveFormInstantly = () => saver.saveFormInstantly();
    return {
      /** Lays top-level fields over the edited record. */
      updateForm: (changes: Init<Entity>) => saver.applyFormChanges({ ...edited(), ...changes }),
      updateFieldValues,
      setField: (fieldName: FieldPath<Entity>, fieldValue: unknown) =>
        updateFieldValues([{ fieldName, fieldValue }]),
      saveFormInstantly,
      saveForm: saveFormInstantly,
      moveRecord: saver.moveRecord.bind(saver),
      markIfEmpty: saver.markIfEmpty.bind(saver),
    };
  }, [saver]);

  return {
    ...state,
    ...operations,
    isValid: saver.isValid,
    /** The record is stored in a vault that the user may only view. */
    isDisabled,
    hasUnsavedChanges,
    /** Whether what is stored is what the form shows, so that it can be connected to, duplicated or removed. */
    isSaved: baseEntity.local_id !== null && !hasUnsavedChanges,
    isManualSave: !saver.rules.isAutosave,
    register,
    focusRequiredFields() {
      saver.markIfEmpty();
      focusRequiredFields();
    },
    /** The properties of a text input that edits the field. */
    field(name: FieldPath<Entity>, { required = false } = {}) {
      const value = String(getFieldValue(editableEntity, name) ?? "");
      return register(name, {
        value,
        required,
        disabled: isDisabled,
        error:
          required &&
          value === "" &&
          hasUnsavedChanges &&
          (markedFields === "all" || markedFields.has(name) || Boolean(getFieldValue(baseEntity, name))),
        onBlur: () => saver.markIfEmpty(name),
        onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
          void operations.setField(name, target.value),
      });
    },
  };
}
