import { type ReactNode, useRef, useState } from "react";
import { failureOf } from "#shared/failure.ts";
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
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [message, setMessage] = useState("");
  const [isSubmitting, setSubmitting] = useState(false);
  const submit = async () => {
    const code = text.replaceAll(" ", "");
    if (!code) {
      field.current?.focus();
      return setMessage("The Verification code is required");
    }
    setMessage("");
    setSubmitting(true);
    try {
      await submitCallback(code);
    } catch (error) {
      setMessage(failureOf(error).message || "Unknown error");
    }
    setSubmitting(false);
  };
  return (
    <Step onSubmit={submit}>
      <Note>{description}</Note>
      {phoneWrapper}
      <InputField
        inputRef={field}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          setMessage("");
        }}
        label="Verification code"
        autoComplete="one-time-code"
        required
        fullWidth
        autoFocus
        error={message ? { message } : undefined}
        style={{ marginTop: 10 }}
      />
      <SubmitButton disabled={!text} progress={isSubmitting}>
        Continue
      </SubmitButton>
    </Step>
  );
}
