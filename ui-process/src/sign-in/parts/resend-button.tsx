import { useTimer } from "../../kit/hooks/small-hooks.ts";
import type { SendAccountEvent } from "../account-steps.ts";
import { useCaptcha } from "../captcha/use-captcha.tsx";
import type { EmailCodes } from "../email-codes.ts";
import { isEmailDeliveryError } from "../sign-in-errors.ts";
import { useReport } from "../use-report.ts";
import { SecondButton } from "./step.tsx";

interface ResendButtonProps {
  codes: EmailCodes;
  error: unknown;
  showRecaptcha: boolean;
  isSending: boolean;
  send: SendAccountEvent;
}

/** Counts down until another code may be mailed. */
export function ResendButton({ codes, error, showRecaptcha, isSending, send }: ResendButtonProps) {
  const report = useReport();
  const remaining = useTimer(codes.emailVerificationRequestTimestamp, codes.emailVerificationRequestDelay);
  const isWaiting = remaining > 0 && !isEmailDeliveryError(error) && !showRecaptcha;
  const captcha = useCaptcha({
    isRequired: showRecaptcha,
    send,
    onSubmit() {
      send({ type: "RESEND_EMAIL_VERIFICATION_CODE" });
      report("resendVerificationCodeButtonPressed");
    },
  });
  return (
    <>
      <SecondButton disabled={isWaiting} progress={isSending || captcha.isSolving} onClick={captcha.submit}>
        {isWaiting ? `Resend in ${Math.round(remaining / 1000)} seconds` : "Resend"}
      </SecondButton>
      {captcha.field}
    </>
  );
}
