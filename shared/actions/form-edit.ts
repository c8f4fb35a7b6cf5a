import type { Action } from "./create-action.ts";
import type { RequestFamily } from "./create-request.ts";

/** Goes with a form's save, so that the background process stores what the user changed and not the whole record. */
export interface FormEdit {
  /** The same for all saves of one open form. */
  formId: string;
  /** The record as it was before the changes. */
  base: object;
}

/** The same request family, whose requests carry the edit. */
export const withFormEdit = <Payload, Result>(
  family: RequestFamily<Payload, Result>,
  formEdit: FormEdit | undefined,
): RequestFamily<Payload, Result> => ({
  ...family,
  request: Object.assign((payload: Payload) => {
    const request = family.request(payload);
    return formEdit ? { ...request, meta: { ...request.meta, formEdit } } : request;
  }, family.request),
});

export const formEditOf = (request: Action) => request.meta?.formEdit as FormEdit | undefined;
