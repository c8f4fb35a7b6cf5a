import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { createTeamWithInvites, type Invite, inviteTeamMember } from "#shared/actions/team.ts";
import { anyOk, attemptAsync, type Result } from "#shared/result.ts";

// Each way of inviting fails when no invitation has gone out, so that no screen claims otherwise.

export const inviteOf = (email: string): Invite => ({ email, role: "Editor" });

/** Sending this again makes no second team and no second mail. */
export const inviteToNewTeam = (runner: WorkflowRunner, invites: Invite[]): Promise<void> =>
  dispatchRequest(runner, createTeamWithInvites, {
    createTeam: true,
    teamName: "My Team",
    force2fa: false,
    invites,
  });

const attemptInvite = (runner: WorkflowRunner, invite: Invite) =>
  attemptAsync(() => dispatchRequest(runner, inviteTeamMember, invite));

function requireOneSent(results: Result<void, unknown>[]): void {
  const sent = anyOk(results);
  if (!sent.ok) throw sent.error[0];
}

export async function inviteToDepartment(runner: WorkflowRunner, invites: Invite[]): Promise<void> {
  requireOneSent(await Promise.all(invites.map((invite) => attemptInvite(runner, invite))));
}

/** An address that the service refuses is passed over; any other failure stops the sending. */
export async function inviteToTeam(runner: WorkflowRunner, invites: Invite[]): Promise<void> {
  const results = [];
  for (const invite of invites) {
    const result = await attemptInvite(runner, invite);
    if (!result.ok && Object(result.error).status !== 400) throw result.error;
    results.push(result);
  }
  requireOneSent(results);
}
