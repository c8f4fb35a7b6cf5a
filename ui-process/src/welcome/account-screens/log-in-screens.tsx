/*
 * The log-in steps of the welcome flow: password, device confirmation, one-time code and password
 * reset. Each reads the machine's state and context and answers with events, keeping no state of
 * its own. Most of them hand the drawing to shared sign-in parts and only translate callbacks into
 * events.
 */
import { VerificationCode } from "../../kit/forms/small-fields.tsx";
import { DeviceConfirmation } from "../../sign-in/parts/device-confirmation.tsx";
import { ForgotPassword } from "../../sign-in/parts/forgot-password.tsx";
import { LogInPassword } from "../../sign-in/parts/log-in-password.tsx";
import { Address, ErrorLine, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { isIn } from "../machine/welcome-selectors.ts";

/**
 * Shared by the password and the device confirmation steps, which both wait for the same log-in.
 */
const isLoggingIn = isIn("loggingInWithEmail");
const isLoggedIn = isIn("loggedInWithEmail");

export function LogInScreen() {
  const { state, context, send } = useWelcomeFlowActor();
  // Progress also covers the state after success, so the button stays busy until the next screen
  // takes over. A forgotten password is requested at once for the email already in the context.
  return (
    <LogInPassword
      context={context}
      progress={isLoggingIn(state) || isLoggedIn(state)}
      isReLogin={false}
      send={send}
      onForgotPassword={() => send({ type: "FORGOT_PASSWORD", data: { resetPasswordValue: context.email } })}
    />
  );
}

export function IpConfirmation() {
  const { state, context, send } = useWelcomeFlowActor();
  // Retrying sends a validation event of its own, not the one-time code or password events used by
  // the other steps. The two states are passed separately, so the part can tell waiting from done.
  return (
    <DeviceConfirmation
      title="Check your email to verify log in"
      email={context.email}
      isLoggingIn={isLoggingIn(state)}
      isLoggedIn={isLoggedIn(state)}
      onRetry={() => send({ type: "LOG_IN_WITH_EMAIL_VALIDATION" })}
    />
  );
}

export function OtpScreen() {
  const { state, context, send } = useWelcomeFlowActor();
  const {
    error,
    verificationData: { otpToken },
  } = context;
  // Any edit also clears the last error, so a message about the old code doesn't stay beside the
  // new one.
  const change = (data: string) => {
    send({ type: "CHANGE_OTP_TOKEN", data });
    send({ type: "CLEAR_ERROR" });
  };
  // The token isn't part of the event; the machine uses the one stored by the last change.
  const submit = () => send({ type: "LOG_IN_WITH_OTP", data: { rememberPassword: true, reLogIn: false } });
  return (
    <Step
      title="Enter verification code"
      description="Enter the verification code from your 2FA provider"
      onSubmit={submit}
    >
      <VerificationCode
        fullWidth
        autoFocus
        value={otpToken}
        error={Boolean(error)}
        onChange={({ target }) => change(target.value)}
        onPaste={(text) => {
          // The pasted token has to be stored before it is submitted. An empty paste still empties
          // the field and clears the error, but submits nothing.
          change(text);
          if (text) submit();
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={isIn("loginOtpRequest", "loginOtpSuccess")(state)} disabled={!otpToken}>
        Continue
      </SubmitButton>
    </Step>
  );
}

export function ForgotPasswordScreen() {
  const { state, context, send } = useWelcomeFlowActor();
  // The context's email is handed to the form, while the request carries the value that the form
  // gives back on submit.
  return (
    <ForgotPassword
      email={context.email}
      error={context.error}
      progress={isIn("resettingPassword")(state)}
      clearError={() => send({ type: "CLEAR_ERROR" })}
      onSubmit={(resetPasswordValue) => send({ type: "FORGOT_PASSWORD", data: { resetPasswordValue } })}
    />
  );
}

export function ResetPasswordSuccess() {
  const { context, send } = useWelcomeFlowActor();
  // Nothing is left to request here, so the button just sends BACK.
  return (
    <Step
      title="Check your email"
      description={
        <>
          An email with password reset instructions has been sent to <Address email={context.email} />
        </>
      }
      onSubmit={() => send({ type: "BACK" })}
    >
      <SubmitButton autoFocus>Go to Log in</SubmitButton>
    </Step>
  );
}
