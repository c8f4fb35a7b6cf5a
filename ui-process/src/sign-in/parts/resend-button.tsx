import type { MouseEvent } from "react";
import { showMailAgain } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useTimer } from "../../kit/hooks/small-hooks.ts";
import type { SendAccountEvent } from "../account-steps.ts";
import { useCaptcha } from "../captcha/use-captcha.tsx";
import type { EmailCodes } from "../email-codes.ts";
import { isEmailDeliveryError } from "../sign-in-errors.ts";
import { useCloudServiceAddress } from "../use-cloud-service-address.ts";
import { useReport } from "../use-report.ts";
import { Link, Note, SecondButton } from "./step.tsx";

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
  const runner = useWorkflows();
  const isOwnService = useCloudServiceAddress() === "";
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
  const showAgain = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // Closing the mail gives the focus back, and the code is then pasted.
    currentTarget.closest("form")?.querySelector("input")?.focus();
    void dispatchRequest(runner, showMailAgain, codes.emailVerificationAddress);
  };
  return (
    <>
      <SecondButton disabled={isWaiting} progress={isSending || captcha.isSolving} onClick={captcha.submit}>
        {isWaiting ? `Resend in ${Math.round(remaining / 1000)} seconds` : "Resend"}
      </SecondButton>
      {isOwnService && isWaiting && (
        <Note>
          <Link onClick={showAgain}>Show the mail again</Link>
        </Note>
      )}
      {captcha.field}
    </>
  );
}
