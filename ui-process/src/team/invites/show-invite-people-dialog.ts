import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { ENTERPRISE_DIALOG, enterpriseStepSelector } from "#shared/state/enterprise-plan.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isEnterprisePlanSelector, isTeamSelector } from "#shared/state/user.ts";
import { windowId } from "../../base/window/window-identity.ts";

/** The action that opens the dialog in this window. In an enterprise, people are invited to a department. */
export function showInvitePeopleDialog(state: RootState) {
  const needsDepartment = isEnterprisePlanSelector(state) && !isTeamSelector(state);
  return showDialogImpl.request({
    dialog: needsDepartment ? ENTERPRISE_DIALOG : "InvitePeopleDialog",
    props: needsDepartment ? { initialStep: enterpriseStepSelector(state) } : undefined,
    target: windowId(),
    options: { closeOnBackdropClick: false },
  });
}
