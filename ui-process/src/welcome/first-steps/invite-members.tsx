/*
 * Lets the user list the email addresses of team members to invite. The rows have no local state:
 * each keystroke goes to the welcome machine as a changed invite and comes back through the
 * context as the row's value. Adding, removing and skipping are machine events too.
 */
import { getInvitesWithFilledEmails } from "#shared/actions/team.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Link, Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { findRefusal, newInvite } from "../machine/welcome-context.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { RowField, RowList } from "./row-list.tsx";

const useStyles = defineStyles()({
  list: {
    maxHeight: 340,
    "@media (max-height: 630px)": { maxHeight: 300 },
    "@media (max-height: 550px)": { maxHeight: 235 },
  },
});

export function InviteMembers() {
  const { context, send } = useWelcomeFlowActor();
  const { invites } = context.onboardingData;
  // Guards the submit handler as well as the button, so a submit that bypasses the button sends
  // nothing either.
  const hasInvites = getInvitesWithFilledEmails(invites).length > 0;
  // A row's refusal shows only once the context has an error. The sole remaining row gets no
  // remove handler, so the list can't be emptied from here.
  return (
    <Step title="Invite your team" onSubmit={() => hasInvites && send({ type: "CONTINUE" })}>
      <RowList
        addLabel="Add member"
        className={useStyles().classes.list}
        onAdd={() => send({ type: "ADD_INVITE", data: newInvite() })}
      >
        {invites.map((invite, place) => (
          <RowField
            key={invite.id}
            name="Email"
            placeholder="Email"
            value={invite.email}
            error={context.error && findRefusal(invite)}
            isLast={place === invites.length - 1}
            autoFocus={place === invites.length - 1}
            onChange={(email) => send({ type: "CHANGE_INVITE", data: { ...invite, email } })}
            onRemove={invites.length > 1 ? () => send({ type: "REMOVE_INVITE", data: invite }) : undefined}
          />
        ))}
      </RowList>
      <SubmitButton disabled={!hasInvites}>Next</SubmitButton>
      <Note>
        <Link color="regular" onClick={() => send({ type: "SKIP_INVITATIONS_STEP" })}>
          Do it later
        </Link>
      </Note>
    </Step>
  );
}
