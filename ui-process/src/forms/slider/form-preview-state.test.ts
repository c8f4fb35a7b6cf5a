import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "#shared/actions/create-action.ts";
import * as forms from "./form-preview-state.ts";

const page = "keychain";
const opening = (formId: string) => ({ page, formId, entityLocalPath: `key/${formId}` }) as const;
const openRoot = (formId: string) => forms.openEditForm({ ...opening(formId), formType: "identity" });
const openNested = (formId: string) =>
  forms.openInternalForm({ ...opening(formId), formRoute: "keyCreation" });
const saved = (formId: string) => forms.updateFormPreview({ ...opening(formId), savingStatus: "saved" });
const rootAfter = (...actions: Action[]) =>
  actions.reduce((state, action) => forms.pageSliderFormPreview(state, action), {} as forms.FormPreviewState)[
    page
  ]?.formState;

test("the innermost form is shown, and closing it gives the panel back to its parent", () => {
  const chain = [openRoot("a"), openNested("b"), openNested("c")];
  const [closeOne, closeAll] = [forms.closeInternalForm({ page }), forms.closeAllInternalForms({ page })];
  const cases: [Action[], string][] = [
    [[], "c"],
    [[closeOne], "b"],
    [[closeOne, closeOne, closeOne], "a"],
    [[closeAll], "a"],
    [[openRoot("d")], "d"],
  ];
  for (const [actions, shown] of cases) {
    assert.equal(rootAfter(...chain, ...actions)?.formNavigation.activeFormId, shown);
  }
  assert.deepEqual(rootAfter(...chain, closeAll), rootAfter(openRoot("a")));
});

test("the outcome of a save reaches its form under a nested one, and no later form", () => {
  const covered = rootAfter(openRoot("a"), openNested("b"), saved("a"));
  assert.deepEqual([covered?.savingStatus, covered?.internalForm?.savingStatus], ["saved", undefined]);
  assert.deepEqual(rootAfter(openRoot("a"), openRoot("b"), saved("a")), rootAfter(openRoot("b")));
  assert.equal(rootAfter(saved("a"), openNested("b")), undefined);
});
