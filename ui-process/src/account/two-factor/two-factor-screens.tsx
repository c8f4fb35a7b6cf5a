/*
 * Draws the screens of the two-factor flow and its log-out. They keep no state of the flow
 * themselves: values come from the machine's context, and user actions go back as events. A failed
 * request shows up as `error` in the context, which the screens pass to their fields and error
 * lines; on the code screen an expired token replaces the whole form.
 */
import { useSelector } from "react-redux";
import { sepKeysSelector } from "#shared/state/entity-selectors.ts";
import { usernameSelector } from "#shared/state/user.ts";
import { redirectToAuthy } from "../../base/desktop/external-links.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import {
  DoneEmblem,
  ErrorEmblem,
  PasswordEmblem,
  PhoneEmblem,
  ShieldEmblem,
} from "../../kit/icons/emblems.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY as term } from "../../sign-in/encryption-password.ts";
import { KeepBiometricKeysScreen, LogoutMainScreen } from "../../sign-in/log-out/logout-main-screen.tsx";
import { useDeviceOnlyData } from "../../sign-in/log-out/use-device-only-data.ts";
import { OtpLogin } from "../../sign-in/one-time-code/otp-login.tsx";
import { PasswordField } from "../../sign-in/parts/fields.tsx";
import { ErrorLine, SecondButton, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { badRequestError, unauthorizedError } from "../../sign-in/sign-in-errors.ts";
import { useReportOpened } from "../../sign-in/use-report.ts";
import type { TwoFactorContext, TwoFactorEvent } from "./two-factor-machine.ts";

export interface ScreenProps {
  context: TwoFactorContext;
  send(event: TwoFactorEvent): void;
  /** The screen's request is running. */
  isBusy: boolean;
  /** The team requires two-factor sign-in. */
  isForced: boolean;
}

/**
 * Opening the instructions sends the machine no event, so the flow is still on this screen when
 * the user comes back.
 */
export function AuthyInfo({ send }: ScreenProps) {
  useReportOpened("installAuthyScreenOpened");
  return (
    <Step
      picture={ShieldEmblem}
      title="Install Authy"
      description="Please make sure you have Authy app installed and activated."
      onSubmit={() => send({ type: "GO_TO_PASSWORD_SCREEN" })}
    >
      <SubmitButton autoFocus>I have installed Authy</SubmitButton>
      <SecondButton onClick={redirectToAuthy}>View instructions</SecondButton>
    </Step>
  );
}

/**
 * Serves both enabling and disabling. The error line gets any failure, while the field gets only
 * what `unauthorizedError` makes of it.
 */
export function Password({ context: { password, error }, send, isBusy }: ScreenProps) {
  useReportOpened("twoFactorPasswordScreenOpened");
  return (
    <Step
      picture={PasswordEmblem}
      title={`Enter your ${term}`}
      description={useSelector(usernameSelector)}
      onSubmit={() => send({ type: "CHECK_PASSWORD" })}
    >
      <PasswordField
        label={capitalize(term)}
        value={password}
        error={unauthorizedError(error)}
        onChange={(data) => {
          // The error belongs to the password that was sent, so the first edit removes it. The
          // machine takes this event in any state, but CHANGE_PASSWORD only while no check is
          // running.
          send({ type: "CLEAR_ERROR" });
          send({ type: "CHANGE_PASSWORD", data });
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton disabled={!password} progress={isBusy}>
        Confirm
      </SubmitButton>
    </Step>
  );
}

/**
 * The plus sign is only drawn before the field and is not part of `phone`; the machine adds it
 * when sending, so 15550100 goes out as +15550100.
 */
export function AuthyPhone({ context: { phone, error }, send, isBusy }: ScreenProps) {
  useReportOpened("authyPhoneScreenOpened");
  return (
    <Step
      picture={PhoneEmblem}
      title="Enter your phone number"
      description="Use the same phone number you used in Authy."
      onSubmit={() => send({ type: "CHECK_AUTHY_PHONE" })}
    >
      <InputField
        autoFocus
        type="tel"
        label="Phone number"
        value={phone}
        error={Boolean(error)}
        InputProps={{ startAdornment: "+" }}
        onChange={({ target }) => {
          send({ type: "CLEAR_ERROR" });
          send({ type: "CHANGE_PHONE", data: target.value });
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton disabled={!phone} progress={isBusy}>
        Confirm
      </SubmitButton>
    </Step>
  );
}

export function Code({ context: { otpToken, provider, phone, error }, send, isBusy }: ScreenProps) {
  // Stands before the early return because React needs the same hooks in the same order on each
  // render.
  useReportOpened("verificationCodeScreenOpened");
  // The token that proves the password has expired.
  if (badRequestError(error)) {
    // This branch depends on the error alone, so RESTART_THE_FLOW has to clear it, along with the
    // code and the provider. Enabling then begins at the choice of a provider, disabling at the
    // password, and the new password check brings a fresh token.
    return (
      <Step
        picture={ErrorEmblem}
        title="Your token has expired"
        description="You’ve been away for more than 10 minutes. Please, start over."
        onSubmit={() => send({ type: "RESTART_THE_FLOW" })}
      >
        <SubmitButton autoFocus>Start over</SubmitButton>
      </Step>
    );
  }
  // False for TOTP and also when disabling, where no provider was chosen; both get the neutral
  // wording.
  const isAuthy = provider === "Authy";
  return (
    <OtpLogin
      title={`Enter verification code${isAuthy ? " from Authy" : ""}`}
      description={`Enter the verification code from ${isAuthy ? "Authy" : "your 2FA provider."}`}
      {...{ otpToken, error }}
      showAuthyPhone={isAuthy}
      authyPhone={phone}
      inProgressButton={isBusy}
      onInputChange={({ target }) => {
        // The two events write different fields of the context, so their order does not matter
        // here.
        send({ type: "CHANGE_OTP_TOKEN", data: target.value });
        send({ type: "CLEAR_ERROR" });
      }}
      onSubmit={() => send({ type: "REQUEST_OTP_SUBMIT" })}
    />
  );
}

/**
 * Needs no button: after enabling, the machine waits `TWO_FACTOR_SUCCESS_MS` and closes the flow
 * by itself. Disabling closes without such a pause.
 */
export const Success = () => <Step picture={DoneEmblem} title="2FA has been successfully enabled!" />;

/**
 * With keys in the store and no error, the button first leads to the question about keeping them.
 * With an error it sends the request at once with the choice held in the context, so a retry after
 * a failed log-out with `keepSepKeys: true` sends true again without asking twice.
 */
export function ConfirmLogout({ context: { error, keepSepKeys }, send, isBusy }: ScreenProps) {
  const hasSepKeys = useSelector(sepKeysSelector).length > 0;
  return (
    <LogoutMainScreen
      leftButtonTitle="Back"
      deviceOnly={useDeviceOnlyData()}
      error={error}
      isLoggingOut={isBusy}
      onBack={() => send({ type: "BACK" })}
      onLogOut={(discardsUnsent) =>
        send(
          hasSepKeys && !error
            ? { type: "GO_TO_KEEP_KEYS" }
            : { type: "REQUEST_LOG_OUT", keepSepKeys: keepSepKeys === true, discardsUnsent },
        )
      }
    />
  );
}

/**
 * No choice yet counts as not keeping the keys, since only a strict true is sent as true. Going
 * back makes the machine forget the choice.
 */
export function KeepKeys({ context: { keepSepKeys }, send }: ScreenProps) {
  return (
    <KeepBiometricKeysScreen
      sepKeys={useSelector(sepKeysSelector)}
      keepKeys={keepSepKeys}
      setKeepKeys={(data) => send({ type: "CHANGE_KEEP_KEYS", data })}
      onBack={() => send({ type: "BACK" })}
      onLogOut={() => send({ type: "REQUEST_LOG_OUT", keepSepKeys: keepSepKeys === true })}
    />
  );
}
