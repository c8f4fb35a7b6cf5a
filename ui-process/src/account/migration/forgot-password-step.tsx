import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { resetPasswordAndMigrateToNewCryptoSystem, sendVerificationCode } from "#shared/actions/account.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { usernameSelector } from "#shared/state/user.ts";
import { VerificationCode } from "../../kit/forms/small-fields.tsx";
import { ResetEmblem } from "../../kit/icons/emblems.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { ENCRYPTION_PASSWORD_DISPLAY as term } from "../../sign-in/encryption-password.ts";
import { OTPTokenDialog } from "../../sign-in/one-time-code/otp-token-dialog.tsx";
import { PasswordField } from "../../sign-in/parts/fields.tsx";
import { ErrorLine, Link, Step } from "../../sign-in/parts/step.tsx";
import { PasswordStrength } from "../../sign-in/password-strength/password-strength.tsx";
import { usePasswordStrength } from "../../sign-in/password-strength/use-password-strength.ts";
import { isOneTimeCodeError } from "../../sign-in/sign-in-errors.ts";
import { EnableButton } from "./enable-button.tsx";
import { NETWORK_FAILURE, readMigrationFailure } from "./migration-failures.ts";
import type { StepProps } from "./step-props.ts";
import { useCountdown } from "./use-countdown.ts";

interface RequestStatus {
  status: "idle" | "loading" | "success" | "error";
  message?: string;
}

/** An update without a message keeps the previous one. */
function useRequestStatus() {
  const [state, setState] = useState<RequestStatus>({ status: "idle" });
  const update = (status: RequestStatus["status"], message?: string) =>
    setState((former) => ({ status, message: message ?? former.message }));
  return { ...state, update };
}

/** Sets a new password by a mailed code, and migrates with that. */
export function ForgotPassword({ send, ask, isSubmitting, unlessMigrated }: StepProps) {
  const email = useSelector(usernameSelector);
  const [code, setCode] = useState("");
  const [newPassword, setNewPassword] = useState("");
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(newPassword, { email });
  const mailing = useRequestStatus();
  const migration = useRequestStatus();
  const [seconds, startCountdown] = useCountdown();
  const [isThrottled, setThrottled] = useState(false);

  const sendCode = async () => {
    mailing.update("loading");
    try {
      const { now, next_retry_available_at: next } = await ask(sendVerificationCode, undefined);
      startCountdown(parseBackendTimeFormat(next).getTime() - parseBackendTimeFormat(now).getTime());
      mailing.update("success");
    } catch (failure) {
      const { status, waitMs, text } = readMigrationFailure(failure);
      if (status === 429) startCountdown(waitMs);
      mailing.update("error", status === 429 ? undefined : status === 0 ? NETWORK_FAILURE : text);
    }
  };
  useEffect(() => void sendCode(), []);

  const migrate = async (authyToken?: string) => {
    await ask(resetPasswordAndMigrateToNewCryptoSystem, { code, newPassword, authyToken });
    send({ type: "MIGRATION_SUCCESS" });
  };
  const submit = async () => {
    migration.update("loading");
    mailing.update("idle");
    try {
      await unlessMigrated(() =>
        migrate().catch((failure) =>
          isOneTimeCodeError(failure) ? OTPTokenDialog({ submitCallback: migrate }) : Promise.reject(failure),
        ),
      );
      migration.update("success");
    } catch (failure) {
      const { status, waitMs, codeText, text } = readMigrationFailure(failure);
      setThrottled(status === 429);
      if (status === 429) {
        startCountdown(waitMs);
        migration.update("error");
      } else if (status === 400 && codeText) {
        mailing.update("error", codeText);
        migration.update("idle");
      } else if (failure instanceof UserCancelDialogueError) migration.update("idle");
      else migration.update("error", status === 0 ? NETWORK_FAILURE : (codeText ?? text));
    }
  };

  const resend = (label: string) =>
    seconds > 0 ? `Resend available in ${seconds} seconds.` : <Link onClick={sendCode}>{label}</Link>;
  const codeLine = {
    idle: null,
    loading: "Sending the code...",
    success: <>We've sent the code to your email. {resend("Resend code?")}</>,
    error: (
      <>
        {mailing.message} {resend("Retry")}
      </>
    ),
  }[mailing.status];
  const problem =
    isThrottled && seconds > 0
      ? `Too many failed attempts. Try again after ${seconds} second${seconds === 1 ? "" : "s"}`
      : migration.message;
  const takeCode = (text: string) => setCode(text.trim().toUpperCase());

  return (
    <Step
      picture={ResetEmblem}
      title={`Forgot your ${term}?`}
      description={`Enter the 8-digit code from the inbox sent to ${email}.`}
      onSubmit={submit}
    >
      <VerificationCode
        // A disabled field cannot take the focus, so it is mounted again once the code is on its way.
        key={String(mailing.status === "loading")}
        fullWidth
        autoFocus
        value={code}
        error={mailing.status === "error"}
        disabled={mailing.status === "loading" || isSubmitting}
        onChange={({ target }) => takeCode(target.value)}
        onPaste={takeCode}
      />
      <Typography
        variant="body2"
        align="center"
        color={mailing.status === "error" ? "error" : "secondary"}
        style={{ marginBottom: 10 }}
      >
        {codeLine}
      </Typography>
      <PasswordField
        required
        autoFocus={false}
        label={`New ${term}`}
        value={newPassword}
        disabled={isSubmitting}
        onChange={setNewPassword}
      />
      <PasswordStrength {...strength} />
      <ErrorLine error={migration.status === "error" && problem ? { message: problem } : null} />
      <EnableButton
        isBusy={migration.status === "loading"}
        disabled={mailing.status === "loading" || !code || !isPasswordValidForSignUp || isSubmitting}
      />
    </Step>
  );
}
