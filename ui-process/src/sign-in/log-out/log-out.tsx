import { useState } from "react";
import { useSelector } from "react-redux";
import { logout } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { sepKeysSelector } from "#shared/state/entity-selectors.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { DialogPanel } from "../../kit/dialogs/dialog-panel.tsx";
import { useFadeIn } from "../../kit/layout/movements.tsx";
import { StepLayer } from "../parts/step.tsx";
import { useReport } from "../use-report.ts";
import { KeepBiometricKeysScreen, LogoutMainScreen } from "./logout-main-screen.tsx";

/** Confirms a log-out, and asks what becomes of the keys that exist on this device alone. */
export function LogOut(props: DialogProps<void>) {
  const runner = useWorkflows();
  const report = useReport();
  const sepKeys = useSelector(sepKeysSelector);
  const [screen, setScreen] = useState<"mainScreen" | "keepBiometricKeys">("mainScreen");
  const [keepKeys, setKeepKeys] = useState<boolean>();
  const [isLoggingOut, setLoggingOut] = useState(false);

  const logOut = async (keepSepKeys: boolean) => {
    setLoggingOut(true);
    const outcome = await attemptAsync(() => dispatchRequest(runner, logout, { keepSepKeys }));
    setLoggingOut(false);
    if (outcome.ok) props.closeDialog();
  };
  const confirm = () => {
    if (sepKeys.length === 0) return logOut(false);
    report("logoutBiometricKeysWarningScreenOpened");
    setScreen("keepBiometricKeys");
  };

  const content = (
    <>
      <StepLayer in={screen === "mainScreen"}>
        <LogoutMainScreen
          leftButtonTitle="Cancel"
          isLoggingOut={isLoggingOut}
          onBack={props.closeDialog}
          onLogOut={confirm}
        />
      </StepLayer>
      <StepLayer in={screen === "keepBiometricKeys"}>
        <KeepBiometricKeysScreen
          {...{ sepKeys, keepKeys, setKeepKeys, isLoggingOut }}
          onBack={() => setScreen("mainScreen")}
          onLogOut={() => logOut(keepKeys === true)}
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
