import type { IncomingMessage, ServerResponse } from "node:http";
import { lastDayOf } from "../accounts/deletions.ts";
import { deadLinkPage, readForm, sendPage } from "../web/site-page.ts";
import { linkTexts, type MailedLinks } from "./mailed-links.ts";

export const MAIL_PATH = "/mail/";

/** Each colleague gets a mail that names the day. */
const teamEnds = (
  lastDay: string,
) => `<p role="alert">This also ends your team: its vaults and all their records are
deleted for every member. If others are in it, they can go on working until <b>${lastDay}</b>.</p>`;

/** Anybody can mistype an address, and its reader must not have to remove their account. */
const FREE = `<h2>You don't know this account?</h2>
<p>Then somebody has given your address for theirs. They keep their data when you take it back.</p>
<form method="post"><button name="free" value="1">Take my address back</button></form>`;
const freedPage = {
  title: "The address is yours",
  content: "<p>No account has it any more. You can sign up with it.</p>",
};

/** Serves the pages behind links in mails. Opening one changes nothing, because mail clients preview links. */
export async function serveMailPage(
  links: MailedLinks,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const token = (request.url ?? "").slice(MAIL_PATH.length);
  const isFollowed = request.method === "POST";
  if (isFollowed && (await readForm(request)).has("free"))
    return links.free(token) ? sendPage(response, 200, freedPage) : sendPage(response, 404, deadLinkPage);
  const canFree = links.canFree(token);
  const isKeptForNow = links.isKeptForNow(token);
  const purpose = isFollowed ? links.follow(token) : links.find(token);
  const { title, text, button, done } = linkTexts[purpose ?? "confirm-email"];
  const day = isKeptForNow ? `<p>Your data will be removed on <b>${lastDayOf()}</b>.</p>` : "";
  const teamDay = links.lastDayOfTeam(token);
  const warning = teamDay ? teamEnds(teamDay) : "";
  const act = `<p>${text}</p>${day}${warning}<form method="post"><button>${button}</button></form>`;
  const free = canFree ? FREE : "";
  // Whoever can't sign up with their address asks for a reset, too, and presses the first button.
  const question = free && purpose === "reset-account" ? `${free}<h2>Or is it yours?</h2>${act}` : act + free;
  if (!purpose) sendPage(response, 404, deadLinkPage);
  else sendPage(response, 200, { title, content: isFollowed ? `<p>${done}</p>${day}` : question });
}
