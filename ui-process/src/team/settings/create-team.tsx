/*
 * Encourages a user who has no team to start one by inviting people. The page holds no state and
 * sends no request itself: a click reports three events and then dispatches what
 * `showInvitePeopleDialog` makes of the current state.
 */
import { useDispatch, useStore } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SettingsTabContent } from "../../base/settings/settings-layout.tsx";
import { InviteEmblem } from "../../kit/icons/emblems.tsx";
import { Button, defineStyles, EmptyScreenCard, EmptyScreenWrapper } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { showInvitePeopleDialog } from "../invites/show-invite-people-dialog.ts";

const useStyles = defineStyles()({
  title: { fontSize: 24, fontWeight: 900, lineHeight: "150%", color: "var(--text-primary)" },
  button: { marginTop: 20 },
});

/** The settings' team page for a user without a team. */
export function CreateTeam() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // The store is read on click instead of through a selector, so the page does not render again
  // with each change of state, and the dialog still gets the state of that moment.
  const { getState } = useStore<RootState>();
  const report = useReport();
  const invite = () => {
    report("inviteScreenOpened", { funnelType: "Team" });
    // Nobody has been entered yet at this point, hence the count of 0.
    report("inviteButtonPressed", { numberOfInvitees: 0 });
    report("createTeamWizardViewOpened", {
      createTeamWizardStep: "Invite Members",
      openedFrom: "Invite People Button",
    });
    dispatch(showInvitePeopleDialog(getState()));
  };
  return (
    <SettingsTabContent>
      <EmptyScreenWrapper>
        <EmptyScreenCard
          icon={<InviteEmblem aria-label="People with plus filled" />}
          title="Invite your team"
          text="Manage infrastructure together in shared team vaults. Keep your teammates on the same page and boost their productivity."
          classNameTitle={classes.title}
        >
          <Button color="accent" autoFocus className={classes.button} onClick={invite}>
            Invite members
          </Button>
        </EmptyScreenCard>
      </EmptyScreenWrapper>
    </SettingsTabContent>
  );
}
