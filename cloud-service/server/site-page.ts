/*
 * Renders the service's browser pages and reads the forms posted back to them. A caller describes
 * a page as a `SitePage`, and `sendPage` puts it into one HTML frame with shared styles and a
 * content policy that fits that page. The policy starts from nothing allowed and is widened by
 * what the page declares, so a script or a redirecting form works only if its field is set.
 */
import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { ANONYMOUS_BYTES } from "./read-json.ts";
import { readBytes } from "./request-server.ts";

/** A page that the service shows in a browser. */
export interface SitePage {
  title: string;
  /** HTML: whatever came from outside must have gone through `escapeHtml`. */
  content: string;
  /**
   * Runs inline at the end of the page, so elements of `content` exist by then. It is inserted
   * unescaped and must be fixed text.
   */
  script?: string;
  /** Its form may be answered with a redirect to another site. */
  leadsElsewhere?: boolean;
}

const style =
  "body{font:16px/1.5 system-ui;max-width:30em;margin:15vh auto;padding:0 1em;color:#1c2230;background:#f5f6f8}" +
  "button{font:inherit;padding:.5em 1.2em;border:0;border-radius:8px;background:#1c2230;color:#fff;cursor:pointer}" +
  "input{font:inherit;padding:.45em .8em;border:1px solid #8d91a5;border-radius:8px}a{color:#2091f6}" +
  "body{color-scheme:light dark;overflow-wrap:anywhere}h2{font-size:1.1em;margin:2em 0 .5em}small{display:block;opacity:.7}" +
  "form{display:flex;gap:.5em}input{flex:1;min-width:0}button{white-space:nowrap}ul{margin:0;padding:0}" +
  "li{display:flex;gap:1em;align-items:center;justify-content:space-between;padding:.6em 0;border-bottom:1px solid #8d91a555}" +
  "li form button{padding:.25em .9em;border:1px solid #8d91a5;background:none;color:inherit}[role=alert]{color:#e0483e}" +
  "@media(prefers-color-scheme:dark){body{color:#e8eaee;background:#14171f}button{background:#e8eaee;color:#14171f}}";

export const deadLinkPage: SitePage = {
  title: "This link does not work",
  content: "<p>It was used already, or it is too old.</p>",
};

/**
 * Quotes are covered too, so the result also fits inside a quoted attribute: `"` becomes `&#34;`
 * and `<` becomes `&#60;`.
 */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

export function sendPage(response: ServerResponse, status: number, page: SitePage): void {
  const { content, script, leadsElsewhere } = page;
  const title = escapeHtml(page.title);
  const policy = ["default-src 'none'", "style-src 'unsafe-inline'", "frame-ancestors 'none'"];
  // `default-src` does not cover form targets. Browsers may apply `form-action` to the redirect
  // after a post as well, which would stop a form that leads to an identity provider.
  if (!leadsElsewhere) policy.push("form-action 'self'");
  // The hash must cover exactly the text between the script tags; one added space there and the
  // browser refuses to run it.
  if (script) policy.push(`script-src 'sha256-${createHash("sha256").update(script).digest("base64")}'`);
  // A page can hold a ticket in its link and a provider's answer in its address: `no-store` keeps
  // it out of caches, and the referrer policy keeps the address from other sites.
  response.writeHead(status, {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": policy.join("; "),
    "referrer-policy": "same-origin",
    "cache-control": "no-store",
  });
  response.end(`<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title><style>${style}</style><h1>${title}</h1>${content}${script ? `<script>${script}</script>` : ""}</html>`);
}

export async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  return new URLSearchParams(String(await readBytes(request, ANONYMOUS_BYTES)));
}
