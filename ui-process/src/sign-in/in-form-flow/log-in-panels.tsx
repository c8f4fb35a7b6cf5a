import { EnvelopeEmblem, PasswordEmblem } from "../../kit/icons/emblems.tsx";
import { isIn, isLoggingInWithEmail } from "../form/sign-in-states.ts";
import type { SignInMachine } from "../form/use-sign-in-machine.ts";
import { OtpLogin } from "../one-time-code/otp-login.tsx";
import { DeviceConfirmation } from "../parts/device-confirmation.tsx";
import { LogInPassword } from "../parts/log-in-password.tsx";
import { useReportOpened } from "../use-report.ts";

type LogInProps = SignInMachine & { isReLogin: boolean };

export function LogInPasswordPanel({ state, send, isReLogin }: LogInProps) {
  // The form logic has reported it for a sign-on.
  useReportOpened(state.context.ssoData ? undefined : "enterPasswordScreenOpened", { authMethod: "Email" });
  return (
    <LogInPassword
      picture={PasswordEmblem}
      context={state.context}
      progress={isLoggingInWithEmail(state)}
      isReLogin={isReLogin}
      send={send}
      onForgotPassword={() => send({ type: "FORGOT_PASSWORD" })}
    />
  );
}

export function DevicePanel({ state, send }: SignInMachine) {
  return (
    <DeviceConfirmation
      picture={EnvelopeEmblem}
      title="Open your email for verification"
      email={state.context.email}
      isLoggingIn={isLoggingInWithEmail(state)}
      isLoggedIn={false}
      onRetry={() => send({ type: "LOG_IN_WITH_EMAIL_EMAIL_VALIDATION" })}
    />
  );
}

export function OneTimeCodePanel({ state, send, isReLogin }: LogInProps) {
  const { otpToken, error } = state.context;
  return (
    <OtpLogin
      title="Enter verification code"
      description="Enter the verification code from your 2FA provider."
      otpToken={otpToken}
      error={error}
      inProgressButton={isIn(state, "otpFlow.loginOtpRequest", "otpFlow.loginOtpSuccess")}
      onInputChange={({ target }) => {
        send({ type: "CHANGE_OTP_TOKEN", data: target.value });
        if (error) send({ type: "CLEAR_ERROR" });
      }}
      onSubmit={() => send({ type: "LOG_IN_WITH_OTP", data: { rememberPassword: true, reLogIn: isReLogin } })}
    />
  );
}
