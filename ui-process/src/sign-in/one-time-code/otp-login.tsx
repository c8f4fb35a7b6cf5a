import type { ChangeEvent } from "react";
import { VerificationCode } from "../../kit/forms/small-fields.tsx";
import { PasswordEmblem } from "../../kit/icons/emblems.tsx";
import { ErrorLine, Note, Step, SubmitButton } from "../parts/step.tsx";

interface OtpLoginProps {
  title: string;
  description: string;
  otpToken: string;
  onInputChange(event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>): void;
  onSubmit(): void;
  error?: { message?: string } | null;
  inProgressButton?: boolean;
  showAuthyPhone?: boolean;
  authyPhone?: string;
}

/** A whole page for a one-time code. The code and what becomes of it are the caller's. */
export function OtpLogin(props: OtpLoginProps) {
  const { title, description, otpToken, error, showAuthyPhone, authyPhone = "" } = props;
  return (
    <Step picture={PasswordEmblem} title={title} description={description} onSubmit={props.onSubmit}>
      {showAuthyPhone && <Note>+{authyPhone}</Note>}
      <VerificationCode
        fullWidth
        autoFocus
        value={otpToken}
        error={Boolean(error)}
        onChange={props.onInputChange}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={props.inProgressButton} disabled={!otpToken}>
        Continue
      </SubmitButton>
    </Step>
  );
}
