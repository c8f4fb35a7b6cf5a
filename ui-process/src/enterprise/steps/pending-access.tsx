/*
 * Waits until the shared state says how the request to join a department ended, and passes that on
 * as one of three results. Membership, grant and refusal are read from selectors, so an answer
 * reaches this screen without a request of its own. The user can also end the wait by leaving the
 * team, and a change of membership made elsewhere ends it in the same way.
 */
import { useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { leaveTeam } from "#shared/actions/team.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { setPendingAccessFlag } from "#shared/state/enterprise-plan.ts";
import {
  isAccessDeclinedSelector,
  isAccessGrantedToUserSelector,
  isTeamSelector,
  teamNameSelector,
  teamOwnerActivitySelector,
  teamOwnerEmailSelector,
  teamOwnerFullNameSelector,
  teamOwnerIdSelector,
} from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { PaperPlaneEmblem } from "../../kit/icons/emblems.tsx";
import { Button, CircularProgress, defineStyles, Fade, Typography, UserListItem } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { getLastSeenMessage } from "../../vaults/index.ts";
import { ConfirmLocationSkeleton } from "../location/confirm-location.tsx";
import type { StepProps } from "../step-props.ts";

export type AccessResult = "accessGranted" | "rejectedByOwner" | "selfRejected";

/**
 * Ten seconds in which the screen offers no way to withdraw.
 */
const delayToVisibleButton = 10_000;

const useStyles = defineStyles()({
  box: {
    padding: "15px 20px 8px",
    borderRadius: "var(--corner-radius-large)",
    boxShadow: "inset 0 0 0 1px var(--border-basic)",
    color: "var(--text-primary)",
    overflowWrap: "anywhere",
  },
  owner: { padding: 0, userSelect: "text", "&:hover": { background: "none" } },
  lastSeen: {
    flexShrink: 0,
    padding: "1px 6px",
    borderRadius: "var(--corner-radius-small-increased)",
    background: "var(--surface-additional-light)",
    color: "var(--text-secondary)",
    fontSize: 11,
  },
});

/** The wait for the manager's answer. The user can also withdraw, here or in another window. */
export function PendingAccess({ onDone, setError }: StepProps<AccessResult>) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const report = useReport();
  const isMember = useSelector(isTeamSelector);
  const isGranted = useSelector(isAccessGrantedToUserSelector);
  const isDeclined = useSelector(isAccessDeclinedSelector);
  const department = useSelector(teamNameSelector);
  const [isWithdrawing, setWithdrawing] = useState(false);
  const [canWithdraw, setCanWithdraw] = useState(false);

  // Clears the pending flag before leaving the step. A refusal skips this function: the flag then
  // stays set until the user goes on from the screen that tells them.
  const finish = (result: AccessResult) => {
    dispatch(setPendingAccessFlag(false));
    onDone(result);
  };
  useEffect(() => {
    // The order matters. A grant wins over everything, and somebody who is still a member keeps
    // waiting. Once the membership is gone, a refusal is told apart from a withdrawal by
    // isDeclined: with it the result is "rejectedByOwner", without it "selfRejected", as when the
    // user withdrew in another window.
    if (isGranted) finish("accessGranted");
    else if (isMember || isWithdrawing) return;
    else if (isDeclined) onDone("rejectedByOwner");
    else finish("selfRejected");
  }, [isMember, isGranted]);
  useEffect(() => {
    const timer = setTimeout(setCanWithdraw, delayToVisibleButton, true);
    return () => clearTimeout(timer);
  }, []);

  const withdraw = () => {
    // Set before the request, because leaving the team also ends the membership. The effect above
    // would otherwise report the same withdrawal that is reported here when the request succeeds.
    // It isn't set back on failure, since setError replaces this step.
    setWithdrawing(true);
    report("joinAnotherDepartmentButtonPressed");
    dispatchRequest(runner, leaveTeam, undefined).then(() => finish("selfRejected"), setError);
  };

  // Shows the outline of the location step, where a withdrawal leads, instead of an empty screen
  // while the request runs.
  if (isWithdrawing) return <ConfirmLocationSkeleton />;
  // Somebody who was declined while they were away has no department to be shown.
  if (!isMember) return null;
  return (
    <WizardScreen
      picture={<PaperPlaneEmblem />}
      title="Your access request has been sent!"
      description="The department manager has been notified and will confirm your access."
      left={
        <Fade in={canWithdraw} timeout={300} mountOnEnter>
          <Button variant="ghost" onClick={withdraw}>
            Join another department
          </Button>
        </Fade>
      }
      right={
        <Button disabled leftIcon={<CircularProgress size={14} aria-hidden />}>
          Waiting for access
        </Button>
      }
    >
      <div className={classes.box}>
        <Typography>
          <b>{department}</b> department is managed by:
        </Typography>
        <OwnerDetails />
      </div>
    </WizardScreen>
  );
}

/**
 * Shows who has to answer the request. The owner is put together from separate selectors into the
 * shape that the list item takes.
 */
function OwnerDetails() {
  const { classes } = useStyles();
  const owner = {
    user_id: useSelector(teamOwnerIdSelector),
    email: useSelector(teamOwnerEmailSelector),
    full_name: useSelector(teamOwnerFullNameSelector),
  };
  // Worked out when the component renders; no timer renews it, so the text can age while the user
  // waits. Without a message the badge is left out.
  const lastSeen = getLastSeenMessage(useSelector(teamOwnerActivitySelector), Date.now());
  return (
    <UserListItem
      component="div"
      user={owner}
      avatar={getAvatar(useSelector(avatarsSelector), owner.user_id)}
      inlineIcons={lastSeen && <span className={classes.lastSeen}>{lastSeen}</span>}
      className={classes.owner}
    />
  );
}
