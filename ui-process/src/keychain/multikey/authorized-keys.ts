import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { authorizedKeysSelector, getAuthorizedKeys } from "#shared/state/multi-key.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { usernameSelector } from "#shared/state/user.ts";
import { prepareAuthorizedKeys } from "../export/export-scripts.ts";

export const KEYS_NOT_FETCHED = "Could not fetch the keys.";

/** Asks for the team's keys. After a failure the text is made of the list that is kept, if there is one. */
export async function fetchAuthorizedKeys(
  store: { getState(): RootState },
  runner: WorkflowRunner,
): Promise<{ isFresh: boolean; text: string | undefined }> {
  const answer = await attemptAsync(() => dispatchRequest(runner, getAuthorizedKeys, undefined));
  const state = store.getState();
  const members = answer.ok ? answer.value : authorizedKeysSelector(state);
  const hasList = answer.ok || members.length > 0;
  return {
    isFresh: answer.ok,
    text: hasList ? prepareAuthorizedKeys(members, usernameSelector(state)) : undefined,
  };
}
