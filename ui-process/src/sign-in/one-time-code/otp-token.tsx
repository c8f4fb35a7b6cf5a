import type { ReactNode } from "react";
import { useForm } from "react-hook-form";
import { InputField } from "../../kit/forms/input-field.tsx";
import { Note, Step, SubmitButton } from "../parts/step.tsx";

export interface OTPTokenProps {
  /** Rejects with an error whose message says why the code was not accepted. */
  submitCallback(code: string): Promise<unknown>;
  description?: string;
  phoneWrapper?: ReactNode;
}

/** Asks for a one-time code, and shows under the field why it was refused. */
export function OTPToken({
  submitCallback,
  description = "Enter the verification code from your 2FA provider.",
  phoneWrapper,
}: OTPTokenProps) {
  const { register, handleSubmit, setError, formState } = useForm({ defaultValues: { otp_token: "" } });
  const { ref, ...field } = register("otp_token", {
    validate: (text) => text.replaceAll(" ", "") !== "" || "The Verification code is required",
  });
  const submit = handleSubmit(async ({ otp_token }) => {
    try {
      await submitCallback(otp_token.replaceAll(" ", ""));
    } catch (error) {
      setError("otp_token", { message: Object(error).message || "Unknown error" });
    }
  });
  return (
    <Step onSubmit={submit}>
      <Note>{description}</Note>
      {phoneWrapper}
      <InputField
        {...field}
        inputRef={ref}
        label="Verification code"
        autoComplete="one-time-code"
        required
        fullWidth
        autoFocus
        error={formState.errors.otp_token}
        style={{ marginTop: 10 }}
      />
      <SubmitButton disabled={!formState.isDirty} progress={formState.isSubmitting}>
        Continue
      </SubmitButton>
    </Step>
  );
}
