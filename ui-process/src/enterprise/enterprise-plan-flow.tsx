/*
 * Draws the screen for the current step of the enterprise flow and hands the steps the callbacks
 * that lead on from them. The step, the error, the location and the entered department name come
 * from useEnterprisePlanFlow; steps report results through onDone and failures through setError. A
 * failure puts an error screen in place of the whole wizard until it is cleared. The last screen
 * calls onOk with "sign-up", which is how the owner of the flow learns that it is over.
 */
import { HttpError } from "#shared/errors.ts";
import { hasStatus } from "#shared/failure.ts";
import { ImportFlowDialog } from "../import/dialog/import-flow-dialog.tsx";
import { useUuid } from "../kit/index.ts";
import { GenericError, NetworkError } from "../sign-in/flow-errors.tsx";
import { InviteMembersWelcomeFlow } from "../team/invites/invite-members-welcome-flow.tsx";
import { Screens } from "../team/parts/wizard.tsx";
import { EnterDepartmentName } from "./departments/enter-department-name.tsx";
import { JoinOrCreateDepartment } from "./departments/join-or-create-department.tsx";
import { ConfirmLocation } from "./location/confirm-location.tsx";
import { AccessDenied } from "./steps/access-denied.tsx";
import { EnterUserName } from "./steps/enter-user-name.tsx";
import { EnterpriseIntroStep } from "./steps/enterprise-intro.tsx";
import { EnterpriseSuccess } from "./steps/enterprise-success.tsx";
import { PendingAccess } from "./steps/pending-access.tsx";
import { SelectRole } from "./steps/select-role.tsx";
import { type EnterpriseStep, useEnterprisePlanFlow } from "./use-enterprise-plan-flow.ts";

interface EnterprisePlanFlowProps {
  initialStep?: EnterpriseStep;
  funnelID?: string;
  onOk(result: "sign-up"): void;
}

/** Leads somebody of an enterprise into a department: one that exists, or their own. It fills its positioned parent. */
export function EnterprisePlanFlow({
  initialStep = "enterpriseIntro",
  funnelID,
  onOk,
}: EnterprisePlanFlowProps) {
  // Made even when a funnelID was passed in, since a hook may not be called conditionally. It
  // serves as the fallback for the invitation step.
  const ownFunnelID = useUuid();
  const flow = useEnterprisePlanFlow(initialStep, onOk);
  const { error, setError, userLocation } = flow;
  // The import is optional: finishing it and closing it both lead to the success screen.
  const openSuccess = () => flow.setCurrentStep("enterpriseSuccess");

  // Returning here unmounts the step that failed, so what it held in its own state, such as typed
  // names or a running progress, is gone when it is drawn again. Clearing the error is what brings
  // the steps back; clear itself does not touch the current step.
  if (error) {
    const clear = () => setError(undefined);
    // Status 0 is treated like a network error, so both get the screen that offers another try. An
    // answer with a real status, such as 500, falls through to the generic text.
    const isOffline = HttpError.networkError(error) || hasStatus(error, 0);
    const screen = isOffline ? (
      <NetworkError onTryAgain={clear} onBack={clear} />
    ) : (
      <GenericError customText="Something went wrong" onClose={clear} />
    );
    return <Screens current="error" screens={{ error: screen }} />;
  }
  return (
    <Screens
      current={flow.currentStep}
      screens={{
        enterpriseIntro: <EnterpriseIntroStep setError={setError} onDone={flow.openEnterUserName} />,
        enterUserName: <EnterUserName setError={setError} onDone={flow.openSelectRole} />,
        selectRole: <SelectRole onDone={flow.openConfirmLocation} />,
        confirmLocation: (
          <ConfirmLocation
            userLocation={userLocation}
            setError={setError}
            onDone={flow.handleConfirmLocation}
          />
        ),
        enterDepartmentName: (
          <EnterDepartmentName
            location={userLocation}
            onBack={() => flow.setCurrentStep("confirmLocation")}
            onDone={flow.handleAddDepartment}
          />
        ),
        joinOrCreateDepartment: (
          <JoinOrCreateDepartment
            selectedLocation={userLocation}
            enteredDepartmentName={flow.enteredDepartment}
            setError={setError}
            onDone={flow.handleDepartmentAction}
          />
        ),
        pendingAccess: <PendingAccess setError={setError} onDone={flow.handleAccessAction} />,
        accessDenied: <AccessDenied onDone={flow.openConfirmLocation} />,
        inviteMembers: (
          <InviteMembersWelcomeFlow
            isEnterprisePlan
            funnelID={funnelID ?? ownFunnelID}
            setNextStep={flow.openImport}
            onSkip={flow.openImport}
          />
        ),
        import: <ImportFlowDialog onOk={openSuccess} onClose={openSuccess} />,
        enterpriseSuccess: <EnterpriseSuccess onOk={() => onOk("sign-up")} />,
      }}
    />
  );
}
