/*
 * Holds the state of the enterprise sign-up dialog and decides which step follows which answer.
 * The caller draws currentStep and passes the answers of the steps to the handlers, which report
 * an event, change the step or send a request. The location confirmed in one step is used by the
 * next to look for departments in the same country. Joining a team by other means overrides the
 * two choosing steps, and failed requests end up in error.
 */
import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { refreshUserProfile } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import {
  enterpriseDepartmentsSelector,
  enterpriseUserLocationSelector,
  isEnterpriseAccessPendingSelector,
} from "#shared/state/enterprise-plan.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isAccessGrantedToUserSelector, isTeamOwnerSelector, isTeamSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { useReport } from "../sign-in/use-report.ts";
import { foundDepartment } from "./departments/department-requests.ts";
import type { AccessResult } from "./steps/pending-access.tsx";

export type EnterpriseStep =
  | "enterpriseIntro"
  | "enterUserName"
  | "selectRole"
  | "confirmLocation"
  | "enterDepartmentName"
  | "joinOrCreateDepartment"
  | "pendingAccess"
  | "accessDenied"
  | "inviteMembers"
  | "import"
  | "enterpriseSuccess";

const funnel = { funnelType: "Enterprise" };

/** Not somebody who has just withdrawn, even if the state still shows their team: that lowers the flag. */
const hasJoinedSelector = (state: RootState) =>
  isTeamSelector(state) &&
  !isTeamOwnerSelector(state) &&
  (isEnterpriseAccessPendingSelector(state) || isAccessGrantedToUserSelector(state));

/** The step that the department flow is at, what the user has entered so far, and the ways on. */
export function useEnterprisePlanFlow(initialStep: EnterpriseStep, onOk: (result: "sign-up") => void) {
  const runner = useWorkflows();
  const report = useReport();
  const departments = useSelector(enterpriseDepartmentsSelector);
  const reportedLocation = useSelector(enterpriseUserLocationSelector);
  const [currentStep, setCurrentStep] = useState(initialStep);
  const [enteredDepartment, setEnteredDepartment] = useState("");
  const [confirmedLocation, setConfirmedLocation] = useState<EnterpriseLocation>();
  // Set when founding a department or leaving one fails. A change of step does not clear it; that
  // is left to the holder of the returned setError.
  const [error, setError] = useState<unknown>();
  // What the user has confirmed wins over the stored location, even if the store changes later.
  const userLocation = confirmedLocation ?? reportedLocation;

  // A mailed invitation, or another device, has answered what these steps ask, and the dialog cannot be closed.
  const isChoosing = currentStep === "confirmLocation" || currentStep === "enterDepartmentName";
  // Moving to pendingAccess makes isChoosing false and so lowers this flag again, which lets the
  // effect run once more if the user later returns to a choosing step.
  const isChoiceMade = useSelector(hasJoinedSelector) && isChoosing;
  useEffect(() => {
    if (isChoiceMade) setCurrentStep("pendingAccess");
  }, [isChoiceMade]);

  // For steps whose opening is reported. Handlers that call setCurrentStep directly change the
  // step without an event.
  const open = (step: EnterpriseStep, event: string, properties?: Parameters<typeof report>[1]) => {
    report(event, properties);
    setCurrentStep(step);
  };
  const openConfirmLocation = () =>
    open("confirmLocation", "confirmLocationScreenOpened", { eventDepartmentLocation: userLocation.text });

  // Reads the freshly fetched profile, since the selector values in this closure belong to an
  // earlier render. With an enterprise in it the user chooses a location again; without one the
  // flow ends through onOk as a plain sign-up. A failed refresh rejects and is handled by the
  // caller.
  async function processSelfRejection(): Promise<void> {
    const { enterprise } = await dispatchRequest(runner, refreshUserProfile, undefined);
    if (enterprise) return openConfirmLocation();
    report("joinAnotherDepartmentButtonPressed");
    onOk("sign-up");
  }

  return {
    currentStep,
    setCurrentStep,
    enteredDepartment,
    userLocation,
    error,
    setError,
    openEnterUserName: () => open("enterUserName", "enterNameScreenOpened", funnel),
    openSelectRole: () => open("selectRole", "selectTitleScreenOpened", funnel),
    openConfirmLocation,
    openImport: () => open("import", "importSetupScreenOpened", funnel),
    // The new location reaches userLocation with the next render, in time for handleAddDepartment,
    // which runs from the following step.
    handleConfirmLocation(location: EnterpriseLocation) {
      setConfirmedLocation(location);
      open("enterDepartmentName", "enterDepartmentNameScreenOpened");
    },
    // Founds the department at once only if none exists in the user's country. With departments in
    // DE, DE and FR and a user in DE, nearby has 2 entries, so the user is first asked whether to
    // join one of them.
    handleAddDepartment(name: string) {
      setEnteredDepartment(name);
      const nearby = departments.filter(
        ({ location }) => location.country_code === userLocation.country_code,
      );
      if (nearby.length > 0) {
        open("joinOrCreateDepartment", "selectDepartmentScreenOpened", {
          nearbyDepartmentsCount: nearby.length,
        });
      } else {
        // The step stays as it is while the request runs. Success leads to the invitations; a
        // failure is put in error and the user can try again from the same step.
        foundDepartment(runner, { name, location: userLocation }).then(
          () => setCurrentStep("inviteMembers"),
          setError,
        );
      }
    },
    // Only moves on: neither result sends a request from here.
    handleDepartmentAction(result: "join" | "create") {
      if (result === "join") setCurrentStep("enterpriseSuccess");
      else open("inviteMembers", "inviteScreenOpened", funnel);
    },
    // A result other than the two tested here is taken as the user's own withdrawal, which needs a
    // request before the next step is known.
    handleAccessAction(result: AccessResult) {
      if (result === "accessGranted") return setCurrentStep("enterpriseSuccess");
      if (result === "rejectedByOwner") return open("accessDenied", "joinAnotherDepartmentScreenOpened");
      processSelfRejection().catch((failure) => {
        // The user has left: back on the waiting screen, they would be told that the manager has declined.
        setCurrentStep("confirmLocation");
        setError(failure);
      });
    },
  };
}
