/*
 * Runs the invitation form inside a flow that the caller steers: setNextStep leads on after
 * sending, onSkip leaves without it. The plan decides where the invitations go, whether the link
 * button is offered, and which event name the opening report gets.
 */
import type { Invite } from "#shared/actions/team.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useReport, useReportOpened } from "../../sign-in/use-report.ts";
import { CopyInviteLink } from "./copy-invite-link.tsx";
import { InviteFlow } from "./invite-flow.tsx";
import { inviteToDepartment, inviteToNewTeam } from "./send-invites.ts";

interface InviteMembersWelcomeFlowProps {
  /** The invitations go into the user's department; otherwise a team is made for them. */
  isEnterprisePlan: boolean;
  funnelID?: string;
  setNextStep(): void;
  onSkip(): void;
}

/** Inviting as one step of a longer flow. */
export function InviteMembersWelcomeFlow({
  isEnterprisePlan,
  funnelID,
  setNextStep,
  onSkip,
}: InviteMembersWelcomeFlowProps) {
  const runner = useWorkflows();
  const report = useReport();
  useReportOpened(isEnterprisePlan ? undefined : "inviteScreenOpened", { funnelType: "Team" });

  async function send(invites: Invite[]) {
    // Reported before the request, so a press counts even if sending fails, and a retry counts
    // again.
    report("inviteButtonPressed", { numberOfInvitees: invites.length, funnelID });
    const refused = await (isEnterprisePlan ? inviteToDepartment : inviteToNewTeam)(runner, invites);
    // InviteFlow calls goOn at once if nobody was refused, otherwise when the user continues from
    // the list of refusals.
    return { refused, goOn: setNextStep };
  }

  return (
    <InviteFlow
      send={send}
      leftButtonTitle="Later"
      additionalRightButton={isEnterprisePlan && <CopyInviteLink />}
      onSendLater={onSkip}
    />
  );
}
