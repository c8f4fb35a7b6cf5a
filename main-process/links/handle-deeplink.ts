import type { Dispatch } from "@reduxjs/toolkit";
import { continueEnterpriseSso, continueSso } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import {
  openKeyloomFromDeepLink,
  openMultiplayerTerminalFromDeepLink,
  openSharedHostFromDeepLink,
  openSshAddressFromDeepLink,
} from "#shared/actions/deep-links.ts";
import {
  parseDeeplink,
  parseLiveTerminalLink,
  parseSharedHostLink,
  parseSshLink,
} from "#shared/links/deeplink.ts";
import { HOST_SHARING_PATH } from "#shared/links/host-sharing-link.ts";

interface DeeplinkContext {
  dispatch: Dispatch;
  /** Returns the window's id; throws when there is none. */
  showLastFocusedWindow(): number;
}

/**
 * Dispatches what a link asks for. An invalid link is ignored and not logged, because a link can contain an
 * address, a name or a key to somebody's account.
 */
export function tryHandleDeeplink(link: string | null, context: DeeplinkContext): void {
  try {
    handleDeeplink(link, context);
  } catch {}
}

function handleDeeplink(link: string | null, { dispatch, showLastFocusedWindow }: DeeplinkContext): void {
  const { url, protocol } = parseDeeplink(link);
  // Counted before the parameters are read, because a link that then fails was still used.
  const count = (featureName: string) =>
    dispatch(analytics("deepLinkHandled", { urlscheme: protocol, featureName }));

  if (url.pathname === "/continue-sso") {
    count("SSO");
    const { email, firebaseToken, requestId } = Object.fromEntries(url.searchParams);
    if (email === undefined || firebaseToken === undefined || requestId === undefined) {
      throw new Error("missing argument");
    }
    dispatch(continueSso({ email, firebaseToken, requestId }));
  }
  if (url.pathname === "/continue-enterprise-sso") {
    count("SSO");
    const { accessToken, requestId } = Object.fromEntries(url.searchParams);
    if (accessToken === undefined || requestId === undefined) return;
    dispatch(continueEnterpriseSso({ accessToken, requestId }));
  }
  if (url.pathname === HOST_SHARING_PATH) {
    count("Connect via link");
    const windowId = showLastFocusedWindow();
    dispatch(openSharedHostFromDeepLink({ windowId, ...parseSharedHostLink(url) }));
  }
  if (url.hostname === "live-terminals") {
    count("Terminal Sharing");
    const windowId = showLastFocusedWindow();
    const connectionOrigin = "Live Terminal Link";
    dispatch(
      openMultiplayerTerminalFromDeepLink({ windowId, connectionOrigin, ...parseLiveTerminalLink(url) }),
    );
  }
  if (url.protocol === "ssh:") {
    count("Connect via link");
    const windowId = showLastFocusedWindow();
    dispatch(openSshAddressFromDeepLink({ windowId, ...parseSshLink(url) }));
  }
  if (url.pathname === "/keyloom") dispatch(openKeyloomFromDeepLink());
}
