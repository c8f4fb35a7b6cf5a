/*
 * Tells a sign-in page which outside services are configured, whether the captcha page can be
 * reached, and that it must use the fallback for single sign-on.
 */
import type { Auth } from "#shared/bridge-modules.ts";
import { endpoints } from "#shared/endpoints.ts";
import { linkToFixedPage } from "#shared/fixed-pages.ts";

const PATIENCE_MS = 15_000;

export const authForPage: Auth = {
  getOutsideServices: () => ({
    captchaMediator: endpoints.captchaMediator,
    hasBreachCheck: endpoints.breachCheck !== "",
    mobileAppPage: linkToFixedPage("MobileApp").url,
    productSite: endpoints.productSite,
    featurePortals: endpoints.featurePortals,
    namedCloudService: endpoints.namedCloudService,
    developmentService: endpoints.developmentService,
  }),
  // An error status, a network failure and a timeout after 15 seconds all give false, so the
  // caller never has to handle a rejection.
  isCaptchaPageThere: () =>
    fetch(endpoints.captchaMediator, { signal: AbortSignal.timeout(PATIENCE_MS) }).then(
      ({ ok }) => ok,
      () => false,
    ),
  // The system's own sign-in sheet needs a signed native application.
  macSingleSignIn: () => ({ type: "fallback" }),
};
