/*
 * Sends the requests that duplicate or remove hosts, each with a headline for the notice if it
 * fails. Removal goes in a fixed order: the dialog, the caller's `beforeRemoving`, then the
 * request.
 */
import { deleteHostsAndGroups, duplicateHosts } from "#shared/actions/entities.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { Group } from "#shared/records/group.ts";
import { withoutChildren } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { noticingFailure } from "../base/snacks/failure-notice.ts";
import { EntitiesRemovalDialog } from "../forms/index.ts";

interface Chosen {
  hosts: Host[];
  groups: Group[];
}

export async function requestDuplicates(runner: WorkflowRunner, hosts: Host[]): Promise<void> {
  await noticingFailure(runner, "Nothing was duplicated", dispatchRequest(runner, duplicateHosts, hosts));
}

/** Asks first. `beforeRemoving` runs after a yes: a panel closes itself there. */
export async function removeHostsAndGroups(
  runner: WorkflowRunner,
  { hosts, groups }: Chosen,
  beforeRemoving?: () => unknown,
): Promise<void> {
  try {
    await EntitiesRemovalDialog({ hosts, groups });
  } catch (error) {
    // A cancelled dialog rejects and ends the removal here, before `beforeRemoving` has run.
    return void UserCancelDialogueError.swallow(error);
  }
  // Awaited, so that whatever it closes is done before the records are deleted. If it throws,
  // nothing is removed.
  await beforeRemoving?.();
  const request = dispatchRequest(runner, deleteHostsAndGroups, {
    hosts,
    groups: groups.map(withoutChildren),
  });
  await noticingFailure(runner, "Nothing was removed", request);
}
