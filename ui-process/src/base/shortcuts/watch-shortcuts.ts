/*
 * Binds the scheme in the store to the window's keys, once at the start and again after each
 * update.
 */
import { call, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { shortcutsSchemeSelector, updateShortcutsScheme } from "#shared/state/shortcuts.ts";
import { shortcutsBinder } from "./shortcuts-binder.ts";

/** Keeps the window's shortcuts as the state has them. */
export function* watchShortcutsInUI(): Workflow {
  // `takeEvery` sees later actions only, so a scheme already in the state needs this first call.
  yield* call(bindCurrentScheme);
  yield* takeEvery(updateShortcutsScheme, bindCurrentScheme);
}

export function* bindCurrentScheme(): Workflow {
  const scheme = yield* select(shortcutsSchemeSelector);
  shortcutsBinder.bind(scheme);
}
