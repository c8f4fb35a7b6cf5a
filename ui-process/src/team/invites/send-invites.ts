import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import {
  createTeamWithInvites,
  type Invite,
  inviteTeamMember,
  type RefusedInvite,
  refusedInvites,
} from "#shared/actions/team.ts";
import { explainFailure, hasStatus } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";

// Each way of inviting gives those who were not invited, and fails when no invitation has gone out.

export const inviteOf = (email: string): Invite => ({ email, role: "Editor" });

/** Sending this again makes no second team and no second mail. */
export const inviteToNewTeam = (runner: WorkflowRunner, invites: Invite[]): Promise<RefusedInvite[]> =>
  dispatchRequest(runner, createTeamWithInvites, {
    createTeam: true,
    teamName: "My Team",
    force2fa: false,
    invites,
  });

const attemptInvite = (runner: WorkflowRunner, invite: Invite) =>
  attemptAsync(() => dispatchRequest(runner, inviteTeamMember, invite));

export async function inviteToDepartment(
  runner: WorkflowRunner,
  invites: Invite[],
): Promise<RefusedInvite[]> {
  return refusedInvites(
    invites,
    await Promise.all(invites.map((invite) => attemptInvite(runner, invite))),
    explainFailure,
  );
}

/** What the service has against a single address: that it is none, or that a mail has gone to it just now. */
const refusals = [400, 429];

/** An address that the service refuses is passed over; any other failure stops the sending. */
export async function inviteToTeam(runner: WorkflowRunner, invites: Invite[]): Promise<RefusedInvite[]> {
  const results = [];
  for (const invite of invites) {
    const result = await attemptInvite(runner, invite);
    if (!result.ok && !hasStatus(result.error, ...refusals)) throw result.error;
    results.push(result);
  }
  return refusedInvites(invites, results, explainFailure);
}
