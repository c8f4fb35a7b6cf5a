import { INVITE_PAGE_PATH, LIVE_TERMINAL_DEEPLINK } from "#shared/sharing/invite-link.ts";
import type { SitePage } from "../web/site-page.ts";

/** Where the link of a shared terminal leads. Anybody can write its fragment, so the title is only set as text. */
export const invitePage: SitePage = {
  title: "A terminal was shared with you",
  content:
    "<h2></h2><p>You can watch it live in Vellmar, and ask for control.</p><p><a>Open in Vellmar</a></p>" +
    "<small>Vellmar must have been started with the address of this service: <code></code></small>",
  script:
    'document.querySelector("h2").textContent = new URLSearchParams(location.hash.slice(1)).get("terminalTitle");' +
    `document.querySelector("a").href = "${LIVE_TERMINAL_DEEPLINK}" + location.hash;` +
    `document.querySelector("code").textContent = "BACKEND_URL=" + location.href.split("${INVITE_PAGE_PATH}")[0];` +
    "onhashchange = () => location.reload()",
};
