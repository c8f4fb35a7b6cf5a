/*
 * Requests an invitation link and puts it on the clipboard; if either step fails, the returned
 * promise rejects.
 */
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { generateInvitationLink } from "#shared/actions/team.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";

export async function copyInvitationLink(runner: WorkflowRunner): Promise<void> {
  const { url } = await dispatchRequest(runner, generateInvitationLink, { createTeam: false });
  await windowClipboard.writeText(url);
}
