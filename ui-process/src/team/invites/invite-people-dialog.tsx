/*
 * Drives a dialog from the invitation form to either the success screen or the sharing flow. On
 * sending, the store state decides between a department, a new team and the existing team. The
 * refused addresses go back to InviteFlow together with a goOn function, which InviteFlow calls
 * when it is time to leave the form.
 */
import { useState } from "react";
import { useSelector, useStore } from "react-redux";
import type { Invite } from "#shared/actions/team.ts";
import { userHasEntities, userHasSharedEntities } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isEnterprisePlanSelector, isTeamSelector } from "#shared/state/user.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useFadeIn } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { Screens, WizardFrame } from "../parts/wizard.tsx";
import { ShareEntitiesFlow } from "../sharing/share-entities.tsx";
import { CopyInviteLink } from "./copy-invite-link.tsx";
import { InviteFlow } from "./invite-flow.tsx";
import { InviteSuccessScreen } from "./invite-success-screen.tsx";
import { inviteToDepartment, inviteToNewTeam, inviteToTeam } from "./send-invites.ts";

/**
 * A user with neither a team nor an enterprise plan gets no link button; copyInvitationLink asks
 * for a link with createTeam set to false.
 */
const canCopyLinkSelector = (state: RootState) => isTeamSelector(state) || isEnterprisePlanSelector(state);

/** Invites people, makes the team first if there is none, and then offers to share the user's records with it. */
export function InvitePeopleDialog({
  entryPointForAnalytics: openedFrom = "Invite People Button",
  ...dialog
}: DialogProps & { entryPointForAnalytics?: string }) {
  const runner = useWorkflows();
  const report = useReport();
  const { getState } = useStore<RootState>();
  const canCopyLink = useSelector(canCopyLinkSelector);
  const [content, setContent] = useState<"invite" | "successInvites" | "sharing">("invite");
  const close = () => dialog.closeDialog();
  const reportStep = (createTeamWizardStep: string) =>
    report("createTeamWizardViewOpened", { createTeamWizardStep, openedFrom });

  async function send(invites: Invite[]) {
    // Taken before the request, which may change the state: once a team is made, a later read
    // could no longer tell that it is new.
    const before = getState();
    // Checked first, so a user who also has a team still invites to the department. This path
    // never offers sharing.
    if (isEnterprisePlanSelector(before)) {
      const refused = await inviteToDepartment(runner, invites);
      return { refused, goOn: () => setContent("successInvites") };
    }
    const isNewTeam = !isTeamSelector(before);
    const refused = await (isNewTeam ? inviteToNewTeam : inviteToTeam)(runner, invites);
    // Comes after the request, so a failed sending is not reported.
    report("inviteButtonPressed", { numberOfInvitees: invites.length });
    // A user with 5 records of which none is shared goes on to sharing; with 1 of them shared, or
    // with no records, success follows directly.
    const offersSharing = userHasEntities(before) && !userHasSharedEntities(before);
    const goOn = () => {
      if (offersSharing) report("Bulk Data Sharing Screen Opened");
      // Only a new team has its step reported here. If sharing comes first, "Success" is reported
      // later, through onTeamConfigured.
      if (isNewTeam) reportStep(offersSharing ? "Shared Data Picker" : "Success");
      setContent(offersSharing ? "sharing" : "successInvites");
    };
    return { refused, goOn };
  }

  return (
    <WizardFrame label="Invite people" style={useFadeIn(dialog)}>
      <Screens
        current={content}
        screens={{
          invite: (
            <InviteFlow
              send={send}
              leftButtonTitle="Later"
              additionalRightButton={canCopyLink && <CopyInviteLink />}
              onSendLater={close}
            />
          ),
          successInvites: <InviteSuccessScreen onDone={close} />,
          sharing: <ShareEntitiesFlow onClose={close} onTeamConfigured={() => reportStep("Success")} />,
        }}
      />
    </WizardFrame>
  );
}
