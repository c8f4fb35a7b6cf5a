import { createReducer } from "@reduxjs/toolkit";
import { logout } from "#shared/actions/account.ts";
import { createLocalAction } from "#shared/actions/create-action.ts";
import { findFormById } from "#shared/records/find-form.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { SavingStatus } from "../saving/form-saver.ts";

export const sliderPages = ["snippet", "keychain", "host", "terminal", "portForwarding"] as const;
export type SliderPage = (typeof sliderPages)[number];

const defaultFormRoute = "edit";

/** One opening of a form. */
export interface FormRecord {
  formId: string;
  formRoute: string;
  /** Of the stored record; for a new one, the form type and a random id until its first save. */
  entityLocalPath: string;
  /** The form's values, as plain data. */
  preview?: object;
  savingStatus?: SavingStatus;
  /** The form that was opened from this one. */
  internalForm?: FormRecord;
}

/** Where a new record goes; a host or group also brings its credentials mode. */
export type EntityVault = VaultConfig & { credentials_mode?: string | null };

interface FormNavigation {
  activeFormRoute: string;
  activeFormId: string;
}

interface RootFormRecord extends FormRecord {
  entityVault?: EntityVault;
  /** Names the innermost form, which is the one that is shown. */
  formNavigation: FormNavigation;
}

export type FormPreviewState = Partial<Record<SliderPage, { entity: string; formState: RootFormRecord }>>;

const formAction = <Payload = unknown>(name: string) =>
  createLocalAction<{ page: SliderPage } & Payload>(`pageSliderFormPreview/${name}`);

type Opening = Pick<FormRecord, "formId" | "entityLocalPath" | "preview">;

export const openEditForm = formAction<Opening & { formType: string; entityVault?: EntityVault }>("OPEN");
export const closeForm = formAction("CLOSE");
export const openInternalForm = formAction<Opening & { formRoute: string }>("OPEN_INTERNAL");
export const closeInternalForm = formAction("CLOSE_INTERNAL");
export const closeAllInternalForms = formAction("CLOSE_ALL_INTERNAL");
export const updateEntityVault = formAction<{ entityVault: EntityVault }>("UPDATE_ENTITY_VAULT");
/** What a form's saver reports. It reaches its form anywhere in the chain, and no later opening. */
export const updateFormPreview = formAction<Opening & { savingStatus?: SavingStatus }>("UPDATE_PREVIEW");

function findParentForm(form?: FormRecord, activeFormId?: string): FormRecord | undefined {
  if (!form || !activeFormId) return undefined;
  return form.internalForm?.formId === activeFormId ? form : findParentForm(form.internalForm, activeFormId);
}

const navigationTo = ({ formId, formRoute }: FormRecord): FormNavigation => ({
  activeFormId: formId,
  activeFormRoute: formRoute,
});

function returnTo(root: RootFormRecord, form: FormRecord | undefined): void {
  if (!form) return;
  delete form.internalForm;
  root.formNavigation = navigationTo(form);
}

/** The form that is open in the panel of each page of this window. */
export const pageSliderFormPreview = createReducer<FormPreviewState>({}, (builder) =>
  builder
    .addCase(openEditForm, (state, { payload: { page, formType, ...opening } }) => {
      const form = { ...opening, formRoute: defaultFormRoute };
      state[page] = { entity: formType, formState: { ...form, formNavigation: navigationTo(form) } };
    })
    .addCase(closeForm, (state, { payload: { page } }) => {
      delete state[page];
    })
    .addCase(openInternalForm, (state, { payload: { page, ...form } }) => {
      const root = state[page]?.formState;
      if (!root) return;
      findFormById<FormRecord>(root, root.formNavigation.activeFormId)!.internalForm = form;
      root.formNavigation = navigationTo(form);
    })
    .addCase(closeInternalForm, (state, { payload: { page } }) => {
      const root = state[page]?.formState;
      if (root) returnTo(root, findParentForm(root, root.formNavigation.activeFormId));
    })
    .addCase(closeAllInternalForms, (state, { payload: { page } }) => {
      const root = state[page]?.formState;
      if (root) returnTo(root, root);
    })
    .addCase(updateEntityVault, (state, { payload: { page, entityVault } }) => {
      const root = state[page]?.formState;
      if (root) root.entityVault = entityVault;
    })
    .addCase(updateFormPreview, (state, { payload: { page, ...report } }) => {
      const form = findFormById<FormRecord>(state[page]?.formState, report.formId);
      if (form) Object.assign(form, report);
    })
    .addCase(logout.success, () => ({})),
);
