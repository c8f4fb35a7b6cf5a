import type { IncomingMessage, ServerResponse } from "node:http";
import { emailAddress } from "#shared/cloud/records.ts";
import { attempt } from "#shared/result.ts";
import type { ServiceParts } from "../service-parts.ts";
import { alertOf, type Html, html } from "../web/html.ts";
import { toRefusal } from "../web/refused.ts";
import { deadLinkPage, readForm, sendPage } from "../web/site-page.ts";
import { type Acceptance, INVITATION_PATH, type Invitations, TEAM_LINK_PATH } from "./invitations.ts";

const obstacles: Record<Exclude<Acceptance, "joined">, (email: string) => string> = {
  "no-account": (email) => `There is no account for ${email} yet. Sign up in Vellmar with this address`,
  unconfirmed: (email) => `The address ${email} is not confirmed yet. Confirm it in your account's settings`,
  "has-team": (email) =>
    `The account of ${email} is in a team already. Leave that team with "Manage" in Vellmar's settings`,
};

export const emailField = html`<input name="email" type="email" placeholder="Email" aria-label="Email" required>`;

/** The page behind a mailed invitation. Opening it changes nothing: mail programs look into links, too. */
export function serveInvitationPage(
  invitations: Invitations,
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const invitation = invitations.find((request.url ?? "").slice(INVITATION_PATH.length));
  if (!invitation) return void sendPage(response, 404, deadLinkPage);
  const { email, team_name } = invitation;
  const show = (status: number, { text }: Html) =>
    sendPage(response, status, { title: `Join ${team_name}`, content: text });
  const form = html`<form method="post"><button>Join the team</button></form>`;
  if (request.method !== "POST")
    return void show(200, html`<p>${email} is invited to this team in Vellmar.</p>${form}`);
  const outcome = attempt(() => invitations.accept(invitation));
  if (!outcome.ok) {
    const refusal = toRefusal(outcome.error);
    return void show(refusal.status, alertOf(refusal));
  }
  const acceptance = outcome.value;
  if (acceptance === "joined") {
    return void show(
      200,
      html`<p>You have joined. The team's data comes once its owner has granted you access.</p>`,
    );
  }
  show(409, html`<p role="alert">${obstacles[acceptance](email)}, then press the button again.</p>${form}`);
}

/** The page behind the team's link. It lets nobody in: it mails an invitation, which proves the address. */
export async function serveTeamLinkPage(
  { invitations, programRequests }: Pick<ServiceParts, "invitations" | "programRequests">,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const posted = request.method === "POST" ? await readForm(request) : undefined;
  const { team, makerId } = invitations.findTeamLink((request.url ?? "").slice(TEAM_LINK_PATH.length));
  if (!team) return void sendPage(response, 404, deadLinkPage);
  const show = (status: number, { text }: Html) =>
    sendPage(response, status, { title: `Join ${team.name}`, content: text });
  const form = html`<form method="post">${emailField}<button>Send invitation</button></form>`;
  if (!posted)
    return void show(
      200,
      html`<p>Enter the address of your Vellmar account to get an invitation.</p>${form}`,
    );
  try {
    const email = emailAddress.parse(posted.get("email"));
    programRequests.servePageOf(makerId, () => invitations.inviteByLink(team, email));
    show(200, html`<p>An invitation is on its way to ${email}.</p>`);
  } catch (error) {
    const refusal = toRefusal(error);
    show(refusal.status, html`${alertOf(refusal)}${form}`);
  }
}
