/*
 * Frames the steps for joining an organization and, where allowed, adds a button to put them off.
 * Finishing the flow and putting it off both answer through onOk, told apart by the value, while
 * signing out ends the dialog through onClose without an answer.
 */
import { useEffect } from "react";
import { useSelector } from "react-redux";
import { canPutOffEnterpriseSelector, ENTERPRISE_PUT_OFF } from "#shared/state/enterprise-plan.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { Button, defineStyles } from "../kit/index.ts";
import { WizardFrame } from "../team/parts/wizard.tsx";
import { EnterprisePlanFlow } from "./enterprise-plan-flow.tsx";
import type { EnterpriseStep } from "./use-enterprise-plan-flow.ts";

/**
 * Taken out of the layout and raised by zIndex, so the button stays in the corner above the
 * current step without shifting it.
 */
const useStyles = defineStyles()({ later: { position: "absolute", top: 15, right: 15, zIndex: 1 } });

export function EnterprisePlanDialog({
  initialStep,
  onOk,
  onClose,
}: DialogProps<"sign-up" | typeof ENTERPRISE_PUT_OFF> & { initialStep?: EnterpriseStep }) {
  const { classes } = useStyles();
  // When this is false the button is missing, which leaves finishing the flow or signing out as
  // the ways on from here.
  const canPutOff = useSelector(canPutOffEnterpriseSelector);
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  // The user cannot close this dialog, so it must not outlive the account.
  useEffect(() => {
    if (!isSignedIn) onClose();
  }, [isSignedIn]);
  return (
    <WizardFrame label="Join your organization">
      <EnterprisePlanFlow initialStep={initialStep} onOk={onOk} />
      {canPutOff && (
        <Button variant="ghost" className={classes.later} onClick={() => onOk(ENTERPRISE_PUT_OFF)}>
          Do it later
        </Button>
      )}
    </WizardFrame>
  );
}
