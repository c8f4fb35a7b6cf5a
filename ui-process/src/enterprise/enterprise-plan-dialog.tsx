import { useEffect } from "react";
import { useSelector } from "react-redux";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { WizardFrame } from "../team/parts/wizard.tsx";
import { EnterprisePlanFlow } from "./enterprise-plan-flow.tsx";
import type { EnterpriseStep } from "./use-enterprise-plan-flow.ts";

export function EnterprisePlanDialog({
  initialStep,
  onOk,
  onClose,
}: DialogProps<"sign-up"> & { initialStep?: EnterpriseStep }) {
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  // The user cannot close this dialog, so it must not outlive the account.
  useEffect(() => {
    if (!isSignedIn) onClose();
  }, [isSignedIn]);
  return (
    <WizardFrame label="Join your organization">
      <EnterprisePlanFlow initialStep={initialStep} onOk={onOk} />
    </WizardFrame>
  );
}
