import { call, put, select, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { windowTitleChanged } from "#shared/actions/windows.ts";
import { endpoints } from "#shared/endpoints.ts";
import { isFixedPage } from "#shared/fixed-pages.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { jumpToTerminal } from "#shared/state/multiplayer.ts";
import {
  redirectTo,
  requestPrimaryWindowForAnAction,
  showOnboarding,
  showOnboardingInWindow,
  wasAppOpenedWithDeeplink,
} from "#shared/state/navigation.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { removeOpenedFilesAtLogout } from "../opened-files/remove-opened-files.ts";
import { signInByBrowser } from "../sign-in/sign-in-by-browser.ts";
import { openFixedPage } from "../windows/open-fixed-page.ts";
import type { MainApplication } from "./main-application.ts";

const productName = "Vellmar";

/** Serves the other processes' requests that only the owner of the windows can fulfil. */
export const windowRequests: ((app: MainApplication) => Workflow)[] = [
  function* answerPrimaryWindow(app) {
    yield* serveRequests(requestPrimaryWindowForAnAction, () => app.getPrimaryWindowForAnAction()?.id);
  },

  function* answerDeeplink(app) {
    yield* serveRequests(wasAppOpenedWithDeeplink, () => app.options.deeplink !== null);
  },

  function* showWindowOfTerminal(app) {
    yield* takeEvery(jumpToTerminal, function* ({ payload }): Workflow {
      const terminal = yield* select(getTerminal, payload);
      app.windows.find(({ id }) => id === terminal?.windowId)?.show();
    });
  },

  function* showOnboardingInSomeWindow(app) {
    yield* serveRequests(showOnboarding, function* (from): Workflow<unknown> {
      // Following an invitation to a live terminal needs no account.
      if (app.options.deeplink?.includes("live-terminals")) return yield* put(setAuthorized(true));
      const window = yield* call(() => app.showPrimaryWindowForAnAction());
      if (!window) throw new Error("no window available to show onboarding");
      return yield* callRequest(showOnboardingInWindow, { targetWindowId: window.id, from });
    });
  },

  function* nameWindows({ shell }) {
    yield* takeEvery(windowTitleChanged.type, ({ payload }: ReturnType<typeof windowTitleChanged>) => {
      const window = shell.windows.find(({ id }) => id === payload.windowId);
      void window?.setTitle(payload.title ? `${productName} - ${payload.title}` : productName);
    });
  },

  function* openFixedPages(app) {
    yield* takeEvery(redirectTo.type, ({ payload: page }: ReturnType<typeof redirectTo>) => {
      if (isFixedPage(page)) return openFixedPage(app, page);
    });
  },

  signInByBrowser,
  removeOpenedFilesAtLogout,

  function* leavePortals({ shell }) {
    yield* takeEvery(logout.success.type, function* () {
      for (const portal of Object.values(endpoints.featurePortals)) {
        if (portal) yield* call(() => shell.clearSiteData(portal));
      }
    });
  },
];
