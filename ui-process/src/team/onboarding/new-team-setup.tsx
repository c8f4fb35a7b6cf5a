/*
 * Shows three setup steps and plays the checklist through to its end. Clicks only open a dialog or
 * a page; a step becomes completed when the store says so. Flags in the store drive the phases:
 * the entry is marked finished after its time, success is marked once all steps are done and the
 * list can be seen, and the checklist is then switched off. Each phase waits on a timer that
 * starts when its condition becomes true.
 */
import type { Action } from "@reduxjs/toolkit";
import { useEffect } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { userHasSharedEntities, userHasSomeEntitiesToShare } from "#shared/state/entity-selectors.ts";
import {
  setTeamEntryAnimationFinished,
  setTeamSuccessAnimationFinished,
  setUserClosedTeamOnboarding,
  setUserShouldSeeTeamOnboarding,
  teamEntryAnimationFinished,
  teamSuccessAnimationFinished,
  teamUserHasInvited,
  teamUserHasShared,
} from "#shared/state/onboardings.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, teamInvitesListSelector, teamMembersListSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { CloseIcon, defineStyles, IconButton, Typography } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { redirectToManageTeam } from "../../vaults/index.ts";
import { showInvitePeopleDialog } from "../invites/show-invite-people-dialog.ts";
import { NewTeamSetupStep, type SetupStep } from "./new-team-setup-step.tsx";

/** Until the last step has faded in. */
const ENTRY_MS = 1500;
/** Time to see that the last step is done. */
const BEFORE_SUCCESS_MS = 1000;
/** Until the last tick is drawn, and the checklist has faded out after it. */
const SUCCESS_MS = 2500;

/**
 * The leaving fade waits 2000 ms and lasts 500, so it ends exactly at SUCCESS_MS, well after the
 * last tick. The container type is what lets the steps stack by the width of the checklist, not of
 * the window.
 */
const useStyles = defineStyles()({
  checklist: { flexShrink: 0, padding: "20px 20px 0", containerType: "inline-size" },
  leaving: { opacity: 0, transition: `opacity 500ms ${SUCCESS_MS - 500}ms` },
  header: { display: "flex", alignItems: "center", justifyContent: "space-between", marginBottom: 8 },
  steps: { display: "flex", gap: 10, "@container (max-width: 480px)": { flexDirection: "column", gap: 8 } },
});

/**
 * Either is enough, so with the flag set the step stays completed even when no shared records are
 * left.
 */
const hasSharedSelector = (state: RootState) => userHasSharedEntities(state) || teamUserHasShared(state);
/**
 * Invitations that are still open do not count by themselves: it takes an entry in the members
 * list, or the flag.
 */
const hasInvitedSelector = (state: RootState) =>
  teamMembersListSelector(state).length > 0 || teamUserHasInvited(state);

/**
 * Dispatches the action when isDue has stayed true for the whole delay. If it turns false or the
 * component goes away first, the timer is dropped, and the next true starts the full delay again.
 */
function useDelayedAction(isDue: boolean, delay: number, action: Action): void {
  const dispatch = useDispatch();
  // Depends on isDue alone: the callers make a new action object on each render, and listing it
  // would restart the timer each time.
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(() => dispatch(action), delay);
    return () => clearTimeout(timer);
  }, [isDue]);
}

/** The checklist of an owner whose team is new. It goes when it is closed, or when its success has played. */
export function NewTeamSetup({ onScreen }: { onScreen: boolean }) {
  const { classes, cx } = useStyles();
  const { dispatch, getState } = useStore<RootState>();
  const runner = useWorkflows();
  const report = useReport();
  const hasEntered = useSelector(teamEntryAnimationFinished);
  const hasSucceeded = useSelector(teamSuccessAnimationFinished);
  // An open dialog in this window, or a checklist that is off screen, holds the success back until
  // the user can see it.
  const isSeen = !useSelectorWithWindowId(hasOpenedDialogsSelector) && onScreen;

  // The first step is completed from the start and has no onClick, so its card is disabled. The
  // useSelector calls inside the array are hooks, so they must run on each render and in the same
  // order.
  const steps: SetupStep[] = [
    {
      label: "Enable team vault",
      description: "Set up a team vault to share data easily and securely.",
      isCompleted: true,
    },
    {
      label: "Share data",
      description: "Select the information you want your team to access. ",
      isCompleted: useSelector(hasSharedSelector),
      onClick() {
        // With nothing to share, the click opens no dialog and reports nothing.
        if (!userHasSomeEntitiesToShare(getState())) return;
        dispatch(showDialogImpl.request({ dialog: "ShareEntities", target: windowId() }));
        report("teamSideOnboardingPressed", { stage: "Share" });
        report("Bulk Data Sharing Screen Opened");
      },
    },
    {
      label: "Invite team members",
      description: "Grant access to the shared vault to your teammates.",
      isCompleted: useSelector(hasInvitedSelector),
      onClick() {
        report("teamSideOnboardingPressed", { stage: "Invite" });
        // The state is read at the click, not at the last render. A user with a team goes to its
        // management; otherwise showInvitePeopleDialog picks the dialog.
        if (isTeamSelector(getState())) redirectToManageTeam(runner);
        else dispatch(showInvitePeopleDialog(getState()));
      },
    },
  ];
  // Undefined once all steps are completed, which is what the success waits for.
  const current = steps.find(({ isCompleted }) => !isCompleted);

  useDelayedAction(!hasEntered, ENTRY_MS, setTeamEntryAnimationFinished(true));
  // Turns false again as soon as hasSucceeded is set. If a dialog opens within BEFORE_SUCCESS_MS,
  // the wait starts over after it closes.
  const isSuccessDue = hasEntered && !current && isSeen && !hasSucceeded;
  useDelayedAction(isSuccessDue, BEFORE_SUCCESS_MS, setTeamSuccessAnimationFinished(true));
  // Relies only on the stored flag, so a checklist that is mounted again after its success still
  // gets switched off.
  useDelayedAction(hasSucceeded, SUCCESS_MS, setUserShouldSeeTeamOnboarding(false));

  const close = () => {
    // Read before the dispatch, so the report tells how things stood at the click.
    const state = getState();
    dispatch(setUserClosedTeamOnboarding(true));
    report("teamSideOnboardingClosed", {
      hasSharedData: userHasSharedEntities(state),
      hasInvitedMembers: teamInvitesListSelector(state).length > 0,
      hasJoinedMembers: teamUserHasInvited(state),
      hasGrantedAccess: teamMembersListSelector(state).some(({ is_access_granted }) => is_access_granted),
    });
  };

  return (
    <section aria-label="Team steps" className={cx(classes.checklist, hasSucceeded && classes.leaving)}>
      <div className={classes.header}>
        <Typography bold color="primary">
          Team steps - {steps.filter(({ isCompleted }) => isCompleted).length} of 3 done
        </Typography>
        <IconButton size="small" aria-label="Hide team steps" onClick={close}>
          <CloseIcon width={12} height={12} />
        </IconButton>
      </div>
      <div inert={hasSucceeded} className={classes.steps}>
        {steps.map((step, index) => (
          <NewTeamSetupStep
            key={step.label}
            {...step}
            number={index + 1}
            isCurrent={step === current}
            {...{ hasEntered, hasSucceeded }}
          />
        ))}
      </div>
    </section>
  );
}
