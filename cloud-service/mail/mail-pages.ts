import type { IncomingMessage, ServerResponse } from "node:http";
import { linkTexts, type MailedLinks } from "./mailed-links.ts";

export const MAIL_PATH = "/mail/";

const style =
  "body{font:16px/1.5 system-ui;max-width:30em;margin:15vh auto;padding:0 1em;color:#1c2230;background:#f5f6f8}" +
  "button{font:inherit;padding:.5em 1.2em;border:0;border-radius:8px;background:#1c2230;color:#fff;cursor:pointer}" +
  "@media(prefers-color-scheme:dark){body{color:#e8eaee;background:#14171f}button{background:#e8eaee;color:#14171f}}";

const page = (title: string, content: string) =>
  `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title><style>${style}</style><h1>${title}</h1>${content}</html>`;

const unknown = page("This link does not work", "<p>It was used already, or it is too old.</p>");

/** The pages behind the links in mails. Opening one changes nothing: mail programs look into links, too. */
export function serveMailPage(links: MailedLinks, request: IncomingMessage, response: ServerResponse): void {
  const token = (request.url ?? "").slice(MAIL_PATH.length);
  const isFollowed = request.method === "POST";
  const purpose = isFollowed ? links.follow(token) : links.find(token);
  const { title, text, button, done } = linkTexts[purpose ?? "confirm-email"];
  const question = `<p>${text}</p><form method="post"><button>${button}</button></form>`;
  response.writeHead(purpose ? 200 : 404, {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy":
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
    "referrer-policy": "same-origin",
    "cache-control": "no-store",
  });
  response.end(purpose ? page(title, isFollowed ? `<p>${done}</p>` : question) : unknown);
}
