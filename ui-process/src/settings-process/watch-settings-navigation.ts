import { delay, put, select, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import {
  keyloomDataSelector,
  sendKeyloomDetailsScreenOpened,
  sendSetupKeyloomWizardPresented,
} from "#shared/state/keyloom.ts";
import {
  currentPathSelector,
  navigateSettings,
  openSettingsWindow,
  setPath,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isSettingsOpenedSelector, setSettingsOpenState } from "#shared/state/ui.ts";
import { settingsWindowAnalytics } from "../app/navigation/screen-analytics.ts";
import { handleLocalSetPath } from "../app/navigation/watch-app-navigation.ts";
import { sanitizePath } from "./settings-navigation.ts";
import { ACCOUNT_PATH } from "./settings-screens.ts";

/** Spaces out the analytics events of one screen, so that they arrive in order. */
const MIN_DELAY_BETWEEN_EVENTS_MS = 1000;

/** Navigation for the settings window, whose pages can be requested from every window. */
export function* watchSettingsNavigation(): Workflow {
  const initial: RootState = yield* select();
  const last = { path: currentPathSelector(initial), isOpen: isSettingsOpenedSelector(initial) };

  yield* takeEvery(setPath, ({ payload }) => handleLocalSetPath(payload));
  yield* takeEvery([navigateSettings, openSettingsWindow], ({ payload }) =>
    handleSettingsNavigation(payload),
  );
  yield* takeEvery(logout.success, function* (): Workflow {
    yield* put(setPath(ACCOUNT_PATH));
  });
  yield* takeEvery([setPath, setSettingsOpenState], function* (): Workflow {
    const state: RootState = yield* select();
    const now = { path: currentPathSelector(state), isOpen: isSettingsOpenedSelector(state) };
    const hasChanged = now.path !== last.path || now.isOpen !== last.isOpen;
    Object.assign(last, now);
    if (!hasChanged || !now.isOpen) return;
    const event = settingsWindowAnalytics[now.path];
    if (event) yield* put(analytics(event));
    else yield* maybeSendKeyloomAnalytics(now.path);
  });
  // The window is created by the action that opens it, and starts too late to see that action.
  yield* handleSettingsNavigation(undefined);
}

function* handleSettingsNavigation(path: string | undefined): Workflow {
  const state: RootState = yield* select();
  if (isAuthorizedSelector(state)) yield* put(setPath(sanitizePath(state, path)));
}

function* maybeSendKeyloomAnalytics(path: string): Workflow {
  if (path !== "/keyloom" && path !== "/keyloom/setup") return;
  const { isSetupCompleted, defaultPasskeyType } = (yield* select(keyloomDataSelector)) ?? {};
  const wizardID = crypto.randomUUID();
  if (!isSetupCompleted) {
    const setupKeyloomSource = path === "/keyloom/setup" ? "AttachKeyloom" : "SettingsScreen";
    yield* put(sendSetupKeyloomWizardPresented({ wizardID, setupKeyloomSource }));
    return;
  }
  yield* put(sendKeyloomDetailsScreenOpened({ wizardID }));
  if (!defaultPasskeyType) return;
  yield* delay(MIN_DELAY_BETWEEN_EVENTS_MS);
  const properties = {
    keyloomDefaultPasskeyType: defaultPasskeyType,
    keyloomPasskeyType: defaultPasskeyType,
  };
  yield* put(analytics("keyloomIdPasskeysViewed", properties));
}
