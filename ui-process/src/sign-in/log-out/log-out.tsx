import { useEffect, useState } from "react";
import { useDispatch } from "react-redux";
import { cancelLogout, type LogoutFailure, type LogoutRequest, logout } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { failureOf } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { DialogPanel } from "../../kit/dialogs/dialog-panel.tsx";
import { useFadeIn } from "../../kit/layout/movements.tsx";
import { StepLayer } from "../parts/step.tsx";
import { useReport } from "../use-report.ts";
import { KeepBiometricKeysScreen, LogoutMainScreen } from "./logout-main-screen.tsx";
import { useDeviceOnlyData } from "./use-device-only-data.ts";

/** Confirms a log-out, and asks what becomes of the keys that exist on this device alone. */
export function LogOut(props: DialogProps<void>) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const report = useReport();
  const deviceOnly = useDeviceOnlyData();
  const sepKeys = deviceOnly?.sepKeys ?? [];
  const [screen, setScreen] = useState<"mainScreen" | "keepBiometricKeys">("mainScreen");
  const [keepKeys, setKeepKeys] = useState<boolean>();
  const [isLoggingOut, setLoggingOut] = useState(false);
  const [failure, setFailure] = useState<LogoutFailure>();

  const logOut = async (request: LogoutRequest) => {
    setLoggingOut(true);
    const outcome = await attemptAsync(() => dispatchRequest(runner, logout, request));
    setLoggingOut(false);
    if (outcome.ok) return props.closeDialog();
    setFailure(failureOf(outcome.error));
    setScreen("mainScreen");
  };
  const confirm = (discardsUnsent: boolean) => {
    // After a failure, the user has already said what becomes of the biometric keys.
    if (sepKeys.length === 0 || failure) {
      // Biometric keys that could not be counted are kept, since nobody was asked about them.
      return logOut({ keepSepKeys: keepKeys === true || deviceOnly === null, discardsUnsent });
    }
    report("logoutBiometricKeysWarningScreenOpened");
    setScreen("keepBiometricKeys");
  };
  // Whoever closes the dialog while their records are being sent wants to stay.
  useEffect(() => {
    if (isLoggingOut) return () => void dispatch(cancelLogout());
  }, [isLoggingOut]);

  const content = (
    <>
      <StepLayer in={screen === "mainScreen"}>
        <LogoutMainScreen
          leftButtonTitle="Cancel"
          deviceOnly={deviceOnly}
          error={failure}
          isLoggingOut={isLoggingOut}
          onBack={props.closeDialog}
          onLogOut={confirm}
        />
      </StepLayer>
      <StepLayer in={screen === "keepBiometricKeys"}>
        <KeepBiometricKeysScreen
          {...{ sepKeys, keepKeys, setKeepKeys, isLoggingOut }}
          onBack={() => setScreen("mainScreen")}
          onLogOut={() => logOut({ keepSepKeys: keepKeys === true })}
        />
      </StepLayer>
    </>
  );
  return (
    <div style={useFadeIn(props)}>
      <DialogPanel size={{ width: 720, height: 480 }} content={content} />
    </div>
  );
}
