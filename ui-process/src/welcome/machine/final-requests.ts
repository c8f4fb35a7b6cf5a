import { put } from "typed-redux-saga";
import { refreshUserProfile, setEmailPreferences, updateUserFullName } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import {
  createTeamWithInvites,
  createVaults,
  getInvitesWithFilledEmails,
  modifyTeam,
} from "#shared/actions/team.ts";
import { newTeam } from "#shared/cloud/team.ts";
import { RequestError } from "#shared/failure.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { isNetworkError } from "../../sign-in/sign-in-errors.ts";
import { namesOfNewVaults } from "./vault-structures.ts";
import type { OnboardingData } from "./welcome-context.ts";

type FinalRequest = (runner: WorkflowRunner, data: OnboardingData) => Promise<unknown>;

/** What the service refuses would be refused again, and must not keep the user in the flow. */
function raiseNetworkError(error: unknown): void {
  if (isNetworkError(error)) throw error;
}

async function findTeamOwnerId(runner: WorkflowRunner): Promise<number | undefined> {
  const { team } = await dispatchRequest(runner, refreshUserProfile, undefined);
  return team?.owner_id as number | undefined;
}

/** The flow goes on without those who were not invited, so a notice names them until the user closes it. */
function nameUninvited(runner: WorkflowRunner, refused: readonly { email: string }[]): void {
  if (refused.length === 0) return;
  const people = new Intl.ListFormat("en").format(refused.map(({ email }) => email));
  const notice = addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "alert",
    title: refused.length === 1 ? "One person was not invited" : `${refused.length} people were not invited`,
    message: `No invitation has gone to ${people}. You can invite them again later.`,
  });
  runner.run(function* () {
    yield* put(notice);
  });
}

const createTeam: FinalRequest = async (runner, data) => {
  const invites = getInvitesWithFilledEmails(data.invites).map(({ email }) => ({
    email,
    role: "Editor" as const,
  }));
  try {
    // The invitations name it.
    const { success, data: teamName } = newTeam.shape.name.safeParse(data.teamInfo.teamName);
    const team = { createTeam: true, teamName: success ? teamName : "My Team", force2fa: false };
    nameUninvited(runner, await dispatchRequest(runner, createTeamWithInvites, { ...team, invites }));
  } catch (error) {
    // With the team there, only the invitations were refused.
    if (isNetworkError(error) || !(await findTeamOwnerId(runner))) throw error;
    nameUninvited(runner, invites);
  }
};

const updateTeamInfo: FinalRequest = async (runner, { teamInfo, collaborationMode }) => {
  const { teamName: name, ownerFirstName: firstName, ownerLastName: lastName } = teamInfo;
  if (name && collaborationMode !== "individual")
    await dispatchRequest(runner, modifyTeam, { name }).catch(raiseNetworkError);
  if (firstName || lastName)
    await dispatchRequest(runner, updateUserFullName, { firstName, lastName }).catch(raiseNetworkError);
};

const createTeamVaults: FinalRequest = async (runner, data) => {
  const names = namesOfNewVaults(data.vaults);
  const teamOwnerId = names.length > 0 && (await findTeamOwnerId(runner).catch(raiseNetworkError));
  if (!teamOwnerId) return;
  const newVaultMembers = [{ user_id: teamOwnerId, role: "Editor" as const }];
  const vaults = names.map((vaultName) => ({ vaultName, newVaultMembers }));
  // Where an earlier try has made them and only its answer was lost, the service refuses the names as taken.
  const outcome = await dispatchRequest(runner, createVaults, { teamOwnerId, vaults });
  if (!outcome.ok && outcome.error.message === "Network error")
    throw new RequestError({ status: 0, message: outcome.error.message });
};

const forTeams =
  (request: FinalRequest): FinalRequest =>
  async (runner, data) =>
    data.collaborationMode !== "individual" && request(runner, data);

/** What the last step sends, in this order. One that fails is tried again by the next "Next". */
export const finalRequests: FinalRequest[] = [
  forTeams(createTeam),
  updateTeamInfo,
  forTeams(createTeamVaults),
  (runner, { emailUpdates }) =>
    dispatchRequest(runner, setEmailPreferences, emailUpdates).catch(raiseNetworkError),
];
