import { call, select, takeEvery } from "redux-saga/effects";
import type { Workflow } from "#shared/actions/requests.ts";
import type { ShortcutScheme } from "#shared/shortcuts/scheme.ts";
import { shortcutsSchemeSelector, updateShortcutsScheme } from "#shared/state/shortcuts.ts";
import { shortcutsBinder } from "./shortcuts-binder.ts";

/** Keeps the window's shortcuts as the state has them. */
export function* watchShortcutsInUI(): Workflow {
  yield call(bindCurrentScheme);
  yield takeEvery(updateShortcutsScheme, bindCurrentScheme);
}

export function* bindCurrentScheme(): Workflow {
  const scheme: ShortcutScheme | undefined = yield select(shortcutsSchemeSelector);
  shortcutsBinder.bind(scheme);
}
