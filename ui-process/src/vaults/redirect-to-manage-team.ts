/*
 * Runs one workflow with three ends: the invitation page in the settings window, the team's page
 * opened externally, or an error dialog.
 */
import { call, put, select } from "typed-redux-saga";
import { attemptRequest, type Workflow, type WorkflowRunner } from "#shared/actions/requests.ts";
import { getManageTeamLink } from "#shared/actions/team.ts";
import { explainFailure } from "#shared/failure.ts";
import { openSettingsWindow } from "#shared/state/navigation.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import { openExternal } from "../base/desktop/open-external.ts";
import { requestErrorDialog } from "../base/dialogs/promised-dialogs.ts";

/** Opens the service's page for the user's team, or for a user without one the page that leads to one. */
export function redirectToManageTeam(runner: WorkflowRunner): void {
  runner.run(function* (): Workflow {
    // Checked first, so that no link is requested for a user without a team.
    if (!(yield* select(isTeamSelector))) return void (yield* put(openSettingsWindow("/invite-people")));
    // A failure comes back as a value with ok set to false, so no try block is needed here.
    const link = yield* attemptRequest(getManageTeamLink, undefined);
    if (link.ok) return openExternal({ title: "Manage Team", url: link.value.url });
    yield* call(() =>
      requestErrorDialog({
        title: "The team's page could not be opened",
        message: explainFailure(link.error),
      }),
    );
  });
}
