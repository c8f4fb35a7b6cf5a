/*
 * Reads the forms shown in each page's side panel out of the UI state, and links them to stored
 * records. A form carries a local path rather than the record itself, so the selectors here
 * resolve that path against the state on each call. The same paths are built here for stored and
 * for new records.
 */
import { findFormById } from "#shared/records/find-form.ts";
import { buildEntityLocalPath, parseLocalPath } from "#shared/records/local-path.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { buildPreviewEntity } from "../form-types.ts";
import { entityByLocalPathSelector, type FormEntity } from "../saving/stored-records.ts";
import { type FormRecord, type SliderPage, sliderPages } from "./form-preview-state.ts";

export interface FormAddress {
  page: SliderPage;
  formId: string;
}

function createPageSelectors(page: SliderPage) {
  // A page without an open form gives undefined here, and so do the selectors built on it.
  const root = (state: UiState) => state.pageSliderFormPreview[page]?.formState;
  return {
    rootFormType: (state: UiState) => state.pageSliderFormPreview[page]?.entity,
    /** Changes with every keystroke: a screen takes `forcedSelectedItem` of its controller instead. */
    rootFormPreview: (state: UiState) => root(state)?.preview,
    rootFormId: (state: UiState) => root(state)?.formId,
    rootFormLocalPath: (state: UiState) => root(state)?.entityLocalPath,
    rootFormVault: (state: UiState) => root(state)?.entityVault,
    formNavigation: (state: UiState) => root(state)?.formNavigation,
  };
}

export const previewByPageSelectors = Object.fromEntries(
  sliderPages.map((page) => [page, createPageSelectors(page)]),
) as Record<SliderPage, ReturnType<typeof createPageSelectors>>;

/**
 * The search starts from the page's root form state, so the page and the form id are both needed.
 */
export const formByIdSelector = (state: UiState, { page, formId }: FormAddress) =>
  findFormById<FormRecord>(state.pageSliderFormPreview[page]?.formState, formId);

/** The stored record that a form edits; nothing for a new one. */
export const entityByPreviewSelector = (state: UiState, form: FormAddress) =>
  entityByLocalPathSelector(state, formByIdSelector(state, form)?.entityLocalPath);

/**
 * Looks at the root form only, whichever other form of the page is in use.
 */
export const currentEntityByPreviewSelector = (state: UiState, page: SliderPage) =>
  entityByLocalPathSelector(state, previewByPageSelectors[page].rootFormLocalPath(state));

export function generateEntityLocalPath(entity: FormEntity | null | undefined, formType: string): string {
  // Testing for a number lets an id of 0 count as stored. Without one, each call makes a different
  // path, so the caller has to keep the result.
  return typeof entity?.local_id === "number"
    ? buildEntityLocalPath(entity.entityName, entity.local_id)
    : buildEntityLocalPath(formType, crypto.randomUUID());
}

/** The record that a grid keeps selected while the panel shows its form. */
export function getSliderFormPreviewEntity(
  localPath: string | undefined,
  preview: object | undefined,
  formType: string | undefined,
): FormEntity | undefined {
  // The id comes last so that the one from the path replaces any in the preview: a path with id 42
  // gives 42 even if the preview says null.
  return buildPreviewEntity(formType, { ...preview, local_id: parseLocalPath(localPath).localId });
}
