/*
 * Answers requests for public profiles without asking for a session. The path is split into a name
 * and an optional type, the reader lists the matching public keys, and the Accept header decides
 * between a page and plain lines. Without a name, the landing page is sent. The plain form is
 * meant for curl and sshd, so its body holds nothing but key lines.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { endpoints } from "#shared/endpoints.ts";
import { allPasskeyTypesWithMeta } from "#shared/records/passkey-types.ts";
import type { ServiceParts } from "../service-parts.ts";
import { html } from "../web/html.ts";
import { type SitePage, sendPage } from "../web/site-page.ts";

export const KEYLOOM_PATH = "/keyloom";

/** The base address of public profiles. */
export const keyloomSiteOf = ({ links }: ServiceParts): string =>
  endpoints.keyloomSite || links.address + KEYLOOM_PATH;

/** Serves "/keyloom/<name>" and "/keyloom/<name>/<type>" to anybody: as a page to a browser, else as plain lines. */
export function servePublicProfile(
  parts: ServiceParts,
  request: IncomingMessage,
  response: ServerResponse,
  { pathname }: URL,
) {
  const site = keyloomSiteOf(parts);
  // "/keyloom/ada/ecdsa-sk" gives the name "ada", the type name "ecdsa-sk" and an empty rest.
  // Empty segments are dropped, so a trailing slash makes no difference.
  const [name, typeName, ...rest] = pathname.slice(KEYLOOM_PATH.length).split("/").filter(Boolean);
  if (name === undefined) return sendPage(response, 200, landingPage(site));

  const type = allPasskeyTypesWithMeta.find((each) => each.type === typeName?.toUpperCase())?.type;
  // An unknown type must be caught here: passed on as undefined, it would list the default type
  // instead of giving 404.
  const isReadable = rest.length === 0 && (typeName === undefined || type !== undefined);
  const lines = isReadable ? parts.keylooms.reader.listPublicKeys(name, type) : undefined;
  // An empty list is still truthy, so a type without passkeys gets a page or an empty 200, not a
  // 404.
  if (lines && request.headers.accept?.includes("text/html")) {
    return sendPage(response, 200, profilePage([site, name, type].filter(Boolean).join("/"), name, lines));
  }
  // The answer may be appended to `authorized_keys` unread, so a refusal has no text.
  response.writeHead(lines ? 200 : 404, {
    "content-type": "text/plain; charset=utf-8",
    "cache-control": "no-store",
  });
  response.end(lines?.map((line) => `${line}\n`).join(""));
}

const codeBlock = (text: string) =>
  html`<pre style="white-space:pre-wrap;word-break:break-all;font-size:.8em;padding:1em;border-radius:8px;background:#8d91a522">${text}</pre>`;

/**
 * With -f, curl prints nothing on a 404, so a mistyped name appends nothing to the file.
 */
const commandFor = (address: string) => codeBlock(`curl -fs ${address} >> ~/.ssh/authorized_keys`);

/**
 * The address includes the type if one was asked for, so the command fetches the same keys that
 * the page shows.
 */
const profilePage = (address: string, name: string, lines: string[]): SitePage => ({
  title: `@${name}`,
  content: html`<p>Run this on a server to let these passkeys in:</p>${commandFor(address)}<h2>Passkeys</h2>${
    lines.length > 0 ? codeBlock(lines.join("\n")) : html`<p>There are no passkeys of this type.</p>`
  }`.text,
});

const landingPage = (site: string): SitePage => ({
  title: "Keyloom is passkeys for SSH",
  content:
    html`<p>Each of your devices makes its own SSH keys, and their private halves never leave it. Your public
profile lists the public halves of all your devices and security keys.</p>
<h2>Let your devices in</h2><p>Set up Keyloom in Vellmar's settings, then run this on a server:</p>
${commandFor(`${site}/username`)}
<h2>Add or lose a device</h2><p>A new device makes its passkeys when you sign in on it. One that you log out leaves
your profile at once. A server that has copied the list keeps its copy until you replace it; one that reads the profile
through sshd's <code>AuthorizedKeysCommand</code> is always up to date.</p>`.text,
});
