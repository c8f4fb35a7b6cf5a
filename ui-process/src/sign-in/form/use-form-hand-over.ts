import { useLayoutEffect } from "react";
import type { SendAccountEvent } from "../account-steps.ts";
import { readSsoResult, useAuthFormContext } from "./use-authorization-form.ts";

interface MachineStage {
  isWaitingForSso: boolean;
  /** A log-in has come back without a failure, which it also does when a one-time code is needed. */
  hasLogInAnswered: boolean;
}

/** Passes sign-on results and the need of a one-time code from the form logic to the machine, before the next paint. */
export function useFormHandOver(
  { isWaitingForSso, hasLogInAnswered }: MachineStage,
  send: SendAccountEvent,
): void {
  const { state } = useAuthFormContext();

  useLayoutEffect(() => {
    const result = readSsoResult(state);
    if (!isWaitingForSso || !result) return;
    send({ type: "CHANGE_EMAIL", data: result.email });
    send({ type: "CHANGE_SSO_DATA", data: result });
    send({ type: result.isSsoSignUp ? "GO_TO_SIGN_UP_PASSWORD_SCREEN" : "GO_TO_LOG_IN_PASSWORD_SCREEN" });
    // Only a new result counts: one that is left from an earlier sign-on must not end the next wait.
  }, [state.ssoData, state.accessToken]);

  const isCodeNeeded = hasLogInAnswered && state.authorizationType === "login-otp-token";
  useLayoutEffect(() => {
    if (isCodeNeeded) send({ type: "GO_TO_OTP_SCREEN" });
  }, [isCodeNeeded]);
}
