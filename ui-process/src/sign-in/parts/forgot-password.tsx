import { useState } from "react";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { ENCRYPTION_PASSWORD_DISPLAY } from "../encryption-password.ts";
import { EmailField } from "./fields.tsx";
import { ErrorLine, ResetWarning, Step, SubmitButton } from "./step.tsx";

interface ForgotPasswordProps {
  picture?: Icon;
  /** What the field starts with. */
  email: string;
  error: { message: string } | undefined;
  progress: boolean;
  clearError(): void;
  onSubmit(email: string): void;
}

export function ForgotPassword({
  picture,
  email,
  error,
  progress,
  clearError,
  onSubmit,
}: ForgotPasswordProps) {
  const [typed, setTyped] = useState(email);
  return (
    <Step
      picture={picture}
      title={`Reset ${ENCRYPTION_PASSWORD_DISPLAY}`}
      description={<ResetWarning />}
      onSubmit={() => onSubmit(typed)}
    >
      <EmailField
        value={typed}
        onChange={(text) => {
          setTyped(text);
          clearError();
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={progress} disabled={!typed}>
        Get instructions
      </SubmitButton>
    </Step>
  );
}
