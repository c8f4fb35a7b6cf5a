/*
 * A wizard step that shows the invitation form and then a success screen. InviteFlow calls send
 * and later goOn, at once or after the refused addresses were shown; goOn sets isSent, which swaps
 * the screens. The left button and the back and close controls end the dialog without sending.
 */
import { useState } from "react";
import type { Invite } from "#shared/actions/team.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { CloseAndBackDialogSection } from "../../kit/index.ts";
import { Screens, WizardFrame } from "../parts/wizard.tsx";
import { InviteFlow } from "./invite-flow.tsx";
import { InviteSuccessScreen } from "./invite-success-screen.tsx";
import { inviteToNewTeam } from "./send-invites.ts";

/** Makes the user's team with its first invitations, unless they have no team to invite. */
export function InviteMembersOnboardingStep({ closeDialog }: DialogProps) {
  const runner = useWorkflows();
  const [isSent, setSent] = useState(false);
  // Takes no argument, so nothing that a button passes to its handler reaches closeDialog.
  const close = () => closeDialog();
  // If inviteToNewTeam rejects, so does send, and InviteFlow shows its error screen.
  const send = async (invites: Invite[]) => ({
    refused: await inviteToNewTeam(runner, invites),
    goOn: () => setSent(true),
  });
  return (
    <WizardFrame label="Invite members">
      <Screens
        current={isSent ? "success" : "invite"}
        screens={{
          invite: <InviteFlow send={send} leftButtonTitle="I don't have a team" onSendLater={close} />,
          success: <InviteSuccessScreen onDone={close} />,
        }}
      />
      <CloseAndBackDialogSection useBackButton onBack={close} onClose={close} />
    </WizardFrame>
  );
}
