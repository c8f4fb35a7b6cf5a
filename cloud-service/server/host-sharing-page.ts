import { ACCOUNT_SITE_PATH } from "#shared/cloud/sign-on.ts";
import { HOST_SHARING_DEEPLINK, HOST_SHARING_PATH } from "#shared/links/host-sharing-link.ts";
import type { SitePage } from "../web/site-page.ts";

export const HOST_SHARING_PAGE_PATH = ACCOUNT_SITE_PATH + HOST_SHARING_PATH;

/** Where a host link leads. The host is in the fragment, which a browser never sends to the service. */
export const hostSharingPage: SitePage = {
  title: "A host was shared with you",
  content: "<p>Vellmar connects to it with your own credentials.</p><button>Open in Vellmar</button>",
  script: `document.querySelector("button").onclick = () => location.assign("${HOST_SHARING_DEEPLINK}" + location.hash)`,
};
