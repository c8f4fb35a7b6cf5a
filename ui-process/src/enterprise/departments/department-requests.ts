/*
 * Creates or joins a department and then refreshes the user's profile, strictly one after the
 * other. If the first request fails, the refresh is skipped and the caller gets the rejection.
 */
import { refreshUserProfile } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import type { EnterpriseDepartment } from "#shared/cloud/enterprise.ts";
import { createDepartment, joinDepartment } from "#shared/state/enterprise-plan.ts";

/** Asking again after a lost answer gives the same department. */
export async function foundDepartment(
  runner: WorkflowRunner,
  { name, location }: Pick<EnterpriseDepartment, "name" | "location">,
): Promise<void> {
  await dispatchRequest(runner, createDepartment, { name, location });
  // Awaited, so the caller moves on only with the refreshed profile.
  await dispatchRequest(runner, refreshUserProfile, undefined);
}

export async function askToJoinDepartment(runner: WorkflowRunner, id: number): Promise<void> {
  await dispatchRequest(runner, joinDepartment, { department: id });
  await dispatchRequest(runner, refreshUserProfile, undefined);
}
