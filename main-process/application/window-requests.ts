import { call, put, takeEvery } from "typed-redux-saga";
import { logout, signInWithEnterpriseSso, signInWithSso } from "#shared/actions/account.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { windowTitleChanged } from "#shared/actions/windows.ts";
import { endpoints } from "#shared/endpoints.ts";
import { isFixedPage, linkToFixedPage } from "#shared/fixed-pages.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import {
  redirectTo,
  requestPrimaryWindowForAnAction,
  showOnboarding,
  showOnboardingInWindow,
  showPrimaryWindowForAnAction,
} from "#shared/state/navigation.ts";
import { openExternalLink } from "../windows/open-external-link.ts";
import type { MainApplication } from "./main-application.ts";

const productName = "Vellmar";

/** Does for the other processes what only the owner of the windows can. */
export const windowRequests: ((app: MainApplication) => Workflow)[] = [
  function* answerPrimaryWindow(app) {
    yield* serveRequests(requestPrimaryWindowForAnAction, () => app.getPrimaryWindowForAnAction()?.id);
  },

  function* showPrimaryWindow(app) {
    yield* serveRequests(showPrimaryWindowForAnAction, async () => {
      const window = await app.showPrimaryWindowForAnAction();
      if (!window) throw new Error("No window available");
      return window.id;
    });
  },

  function* showOnboardingInSomeWindow(app) {
    yield* serveRequests(showOnboarding, function* (from): Workflow<unknown> {
      // Whoever follows an invitation to a live terminal needs no account.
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
      if (isFixedPage(page)) return openExternalLink(app, linkToFixedPage(page));
    });
  },

  function* signInByBrowser(app) {
    yield* takeEvery(signInWithSso.type, ({ payload }: ReturnType<typeof signInWithSso>) => {
      const { provider, requestId } = payload;
      const query = new URLSearchParams({ provider, requestId });
      const url = `${endpoints.accountSite}/sso?${query}`;
      return openExternalLink(app, { title: "Sign in with SSO", url });
    });
    yield* takeEvery(
      signInWithEnterpriseSso.type,
      ({ payload }: ReturnType<typeof signInWithEnterpriseSso>) => {
        const { email, requestId: request } = payload;
        const fragment = new URLSearchParams({ method: "desktop-sign-in", email, request });
        const url = `${endpoints.accountSite}/enterprise-domain#${fragment}`;
        return openExternalLink(app, { title: "Sign in with Enterprise SSO", url });
      },
    );
  },

  function* leavePortals({ shell }) {
    yield* takeEvery(logout.success.type, function* () {
      for (const portal of endpoints.featurePortals) yield* call(() => shell.clearSiteData(portal));
    });
  },
];
