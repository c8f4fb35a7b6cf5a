import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { ANONYMOUS_BYTES, readBytes } from "./read-body.ts";

/** A page that the service shows in a browser. */
export interface SitePage {
  title: string;
  /** HTML: whatever came from outside must have gone through `escapeHtml`. */
  content: string;
  script?: string;
  /** Its form may be answered with a redirect to another site. */
  leadsElsewhere?: boolean;
}

/** The program's own colours. */
const style = `
  :root { color-scheme: light dark; --text: #141729; --quiet: #798c94; --ground: #edf1f2; --card: #fff; --line: #8d91a566 }
  @media (prefers-color-scheme: dark) { :root { --text: #fff; --quiet: #8d91a5; --ground: #141729; --card: #282b3d } }
  * { box-sizing: border-box }
  body { display: grid; place-items: safe center; min-height: 100vh; margin: 0; padding: 20px; background: var(--ground);
    color: var(--text); font: 16px/1.5 system-ui, sans-serif; overflow-wrap: anywhere }
  main { width: 100%; max-width: 32em; padding: 32px; border-radius: 15px; background: var(--card) }
  h1 { margin: 0 0 .6em; font-size: 1.4em; line-height: 1.3 }
  h2 { margin: 2em 0 .5em; font-size: 1.1em }
  p { margin: 0 0 1.2em }
  main > :last-child { margin-bottom: 0 }
  a { color: #2091f6 }
  small { display: block; color: var(--quiet) }
  button, input { height: 40px; padding: 0 16px; border: 1px solid transparent; border-radius: 10px; font: inherit }
  button { background: #2091f6; color: #fff; font-weight: 500; white-space: nowrap; cursor: pointer }
  input { flex: 1; min-width: 0; border-color: var(--line); background: none; color: inherit }
  :focus-visible { outline: 2px solid #2091f6; outline-offset: 1px }
  form { display: flex; gap: 10px }
  ul { margin: 0; padding: 0 }
  li { display: flex; gap: 16px; align-items: center; justify-content: space-between; padding: 10px 0; border-bottom: 1px solid var(--line) }
  li:last-child { border: none }
  li button { height: 32px; border-color: var(--line); background: none; color: inherit }
  [role=alert] { color: #f25e61 }
`;

export const deadLinkPage: SitePage = {
  title: "This link does not work",
  content: "<p>It was used already, or it is too old.</p>",
};

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

export function sendPage(response: ServerResponse, status: number, page: SitePage): void {
  const { content, script, leadsElsewhere } = page;
  const title = escapeHtml(page.title);
  const policy = ["default-src 'none'", "style-src 'unsafe-inline'", "frame-ancestors 'none'"];
  if (!leadsElsewhere) policy.push("form-action 'self'");
  if (script) policy.push(`script-src 'sha256-${createHash("sha256").update(script).digest("base64")}'`);
  response.writeHead(status, {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": policy.join("; "),
    "referrer-policy": "same-origin",
    "cache-control": "no-store",
  });
  response.end(`<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title><style>${style}</style><main><h1>${title}</h1>${content}</main>${script ? `<script>${script}</script>` : ""}</html>`);
}

export async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  return new URLSearchParams(String(await readBytes(request, ANONYMOUS_BYTES)));
}
