import { takeEvery } from "typed-redux-saga";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { signInWithEnterpriseSso, signInWithSso, ssoAttemptEnded } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { ExternalLink } from "#shared/bridge-modules.ts";
import { CONTINUE_ENTERPRISE_SSO_LINK, CONTINUE_SSO_LINK } from "#shared/cloud/sign-on.ts";
import type { MainApplication } from "../application/main-application.ts";
import { tryHandleDeeplink } from "../links/handle-deeplink.ts";
import { openExternalLink } from "../windows/open-external-link.ts";

const isLinkBack = (url: string) =>
  [CONTINUE_SSO_LINK, CONTINUE_ENTERPRISE_SSO_LINK].some((link) => url.startsWith(`${link}?`));

/** Opens the foreign pages of a sign-in: those of a provider, and those to which a captcha links. */
export function* signInByBrowser(app: MainApplication): Workflow {
  const { dispatch } = app.store;
  const windows = new Map<string, ShellWindow>();

  async function showProvider(requestId: string, link: ExternalLink): Promise<void> {
    // From the user's own browser, the link back comes through the system.
    const window = await openExternalLink(app, link);
    if (!window) return;
    windows.set(requestId, window);
    // A website gets no other link through: it could open connections with one.
    window.on("navigationRequested", (url) => {
      if (isLinkBack(url)) tryHandleDeeplink(url, { dispatch, showLastFocusedWindow: () => window.id });
    });
    await window.closed;
    if (windows.delete(requestId)) dispatch(ssoAttemptEnded({ requestId }));
  }

  yield* takeEvery(signInWithSso, ({ payload: { provider, requestId, accountSite } }) => {
    const url = `${accountSite}/sso?${new URLSearchParams({ provider, requestId })}`;
    return showProvider(requestId, { title: "Sign in with SSO", url });
  });
  yield* takeEvery(signInWithEnterpriseSso, ({ payload: { email, requestId, accountSite } }) => {
    const fragment = new URLSearchParams({ method: "desktop-sign-in", email, request: requestId });
    const url = `${accountSite}/enterprise-domain#${fragment}`;
    return showProvider(requestId, { title: "Sign in with Enterprise SSO", url });
  });
  yield* takeEvery(ssoAttemptEnded, ({ payload: { requestId } }) => {
    const window = windows.get(requestId);
    windows.delete(requestId);
    return window?.close();
  });

  // The captcha page is the only one that our pages may frame.
  app.shell.on("frameLinkOpened", (url) => void openExternalLink(app, { url }));
}
