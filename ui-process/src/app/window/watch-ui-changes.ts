/*
 * Sets or removes the dark theme's classes on the page's body, once at the start and again after
 * each action.
 */
import { call, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";

const darkThemeClasses = ["vellmar-dark-theme", "vellmar-app-dark-theme"];

/** Keeps the page in the theme that the state names. */
export function* watchUiChanges(): Workflow {
  yield* call(changeThemeImpl);
  // A toggle with a given state is idempotent, so actions that leave the theme alone change
  // nothing here.
  yield* takeEvery("*", changeThemeImpl);
}

function* changeThemeImpl(): Workflow {
  const isDark = yield* select(isDarkModeSelector);
  for (const name of darkThemeClasses) document.body.classList.toggle(name, isDark);
}
