import type { FormSaver } from "../saving/form-saver.ts";
import type { FormEntity } from "../saving/stored-records.ts";

/** By form id. A saver outlasts its component: a form that mounts again shows the same unsaved values. */
export const savers = new Map<string, unknown>();

export const findOpenForm = <Entity extends FormEntity>(formId: string | undefined) =>
  savers.get(formId ?? "") as FormSaver<Entity> | undefined;
