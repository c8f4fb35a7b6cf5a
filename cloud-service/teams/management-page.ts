import type { IncomingMessage, ServerResponse } from "node:http";
import { emailAddress } from "#shared/cloud/records.ts";
import { ACCOUNT_SITE_PATH } from "#shared/cloud/sign-on.ts";
import type { TeamInviteRecord, TeamMemberRecord } from "#shared/cloud/team.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Session } from "../accounts/sessions.ts";
import { drawToken, hashToken } from "../secrets.ts";
import type { ServiceParts } from "../service-parts.ts";
import { alertOf, type Html, html } from "../web/html.ts";
import { toRefusal } from "../web/refused.ts";
import { deadLinkPage, readForm, type SitePage, sendPage } from "../web/site-page.ts";
import { emailField } from "./invitation-pages.ts";
import { vaultContentsOf } from "./vault-contents.ts";

export const MANAGEMENT_PATH = `${ACCOUNT_SITE_PATH}/team`;
const ENTRY_PATH = `${MANAGEMENT_PATH}/enter/`;
const COOKIE = "team_page";

/**
 * The link is traded at once for a page, whose address and cookie only work together: the browser shows cookies to
 * every port of the host, and keeps addresses in its history.
 */
const lifetimesMs = { link: 60 * 1000, page: 30 * 60 * 1000 };
type Purpose = keyof typeof lifetimesMs;

export function makeManagementLink(parts: ServiceParts, session: Session): string {
  const token = drawToken();
  storeToken(parts, session, token, "link");
  return parts.links.address + ENTRY_PATH + token;
}

/** Where the owner invites and removes people, and where everybody can leave, the owner last. */
export async function serveManagementPage(
  parts: ServiceParts,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { url = "", method, headers } = request;
  if (url.startsWith(ENTRY_PATH)) return void enter(parts, url.slice(ENTRY_PATH.length), response);
  const form = method === "POST" ? await readForm(request) : undefined;
  const cookie = new RegExp(`(?:^|; )${COOKIE}=([\\w-]+)`).exec(headers.cookie ?? "")?.[1] ?? "";
  const account = findSession(parts, url + cookie, "page")?.account;
  if (!account) {
    const content = "<p>Open it from Vellmar again.</p>";
    return void sendPage(response, 401, { title: "This page has expired", content });
  }
  if (!form) return void sendPage(response, 200, teamPage(parts, account));
  try {
    parts.programRequests.servePageOf(account.id, () => act(parts, account, form));
    response.writeHead(303, { location: url }).end();
  } catch (error) {
    const refusal = toRefusal(error);
    sendPage(response, refusal.status, teamPage(parts, account, alertOf(refusal)));
  }
}

function enter(parts: ServiceParts, token: string, response: ServerResponse): void {
  const session = findSession(parts, token, "link");
  if (!session) return void sendPage(response, 404, deadLinkPage);
  parts.database.run("DELETE FROM page_tokens WHERE token_hash = ?", hashToken(token));
  const [path, secret] = [`${MANAGEMENT_PATH}/${drawToken()}`, drawToken()];
  storeToken(parts, session, path + secret, "page");
  const cookie = [
    `${COOKIE}=${secret}`,
    `Path=${path}; Max-Age=${lifetimesMs.page / 1000}; HttpOnly; SameSite=Strict`,
    ...(parts.links.address.startsWith("https:") ? ["Secure"] : []),
  ];
  response.writeHead(303, { location: path, "set-cookie": cookie.join("; ") }).end();
}

/** The token ends with the device's session, if not before. */
function storeToken(
  { database, sessions }: ServiceParts,
  { deviceId }: Session,
  token: string,
  purpose: Purpose,
): void {
  database.run("DELETE FROM page_tokens WHERE expires_at < ?", Date.now());
  database.run(
    "INSERT INTO page_tokens VALUES (?, ?, ?, ?)",
    ...[hashToken(token), sessions.hashOf(deviceId) ?? null, purpose, Date.now() + lifetimesMs[purpose]],
  );
}

function findSession({ database, sessions }: ServiceParts, token: string, purpose: Purpose) {
  const found = database.get(
    `SELECT device_id FROM page_tokens JOIN sessions ON sessions.token_hash = session
     WHERE page_tokens.token_hash = ? AND purpose = ? AND expires_at >= ?`,
    ...[hashToken(token), purpose, Date.now()],
  );
  return found && sessions.ofDevice(found.device_id);
}

function act({ teams, invitations }: ServiceParts, account: Account, form: URLSearchParams): void {
  const id = (name: string) => Number(form.get(name)) || 0;
  if (form.has("email")) invitations.invite(account, emailAddress.parse(form.get("email")), "Editor");
  else if (form.has("withdraw")) invitations.withdraw(account, id("withdraw"));
  else if (form.has("remove")) teams.remove(account, id("remove"));
  else if (form.has("leave")) teams.leave(account, id("leave"));
}

const button = (name: string, value: number, label: string, question = "") =>
  html`<form method="post"><button name="${name}" value="${value}" data-question="${question}">${label}</button></form>`;

const askFirst = `addEventListener("submit", (event) => {
  const { question } = event.submitter.dataset;
  if (question && !confirm(question)) event.preventDefault();
})`;

const endPart = ({ count, text }: ReturnType<typeof vaultContentsOf>) =>
  html`<p>Nobody else is in this team, so it ends when you leave. Its vaults hold ${text}. They are deleted with their
  session logs. ${count > 0 && "Move to your personal vault first what you want to keep."}</p>
  ${button("leave", count, "Leave and end the team", "End the team and delete its vaults?")}`;

function teamPage(
  { database, rights, teammates, invitations }: ServiceParts,
  account: Account,
  alert?: Html,
): SitePage {
  const membership = rights.membership(account.id);
  if (!membership) return { title: "Your team", content: html`${alert}<p>You are not in a team.</p>`.text };
  const { team, isOwner, hasAccess } = membership;
  const memberRow = ({ user_id, email, full_name, role, is_access_granted }: TeamMemberRecord) => {
    const state = role === "Owner" ? role : is_access_granted ? "Active" : "Pending access";
    const question = `Remove ${email} from the team?`;
    return html`<li><span>${full_name || email}<small>${full_name && `${email} · `}${state}</small></span>
      ${isOwner && button("remove", user_id, "Remove", question)}</li>`;
  };
  const inviteRow = ({ id, email }: TeamInviteRecord) =>
    html`<li><span>${email}</span>${isOwner && button("withdraw", id, "Withdraw")}</li>`;
  const [members, invites] = [teammates.list(account), invitations.list(account)];
  const leavePart = !isOwner
    ? html`<p>The team's vaults go from your devices. Your personal vault stays.</p>
      ${button("leave", 0, "Leave the team", `Leave ${team.name}?`)}`
    : members.length > 0
      ? html`<p>You own this team, and can leave it once nobody else is in it.</p>`
      : endPart(vaultContentsOf(database, team.id));
  const content = html`<p>You are signed in as ${account.email}.</p>${alert}
    <h2>Members</h2>${members.length > 0 ? html`<ul>${members.map(memberRow)}</ul>` : html`<p>Nobody has joined yet.</p>`}
    ${invites.length > 0 && html`<h2>Invitations</h2><ul>${invites.map(inviteRow)}</ul>`}
    ${hasAccess && html`<h2>Invite</h2><form method="post">${emailField}<button>Invite</button></form>`}
    <h2>Leave</h2>${leavePart}`;
  return { title: team.name, content: content.text, script: askFirst };
}
