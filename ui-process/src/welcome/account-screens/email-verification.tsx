/*
 * Asks for the code sent by email during sign-up. The code, the error and the sending state live
 * in the welcome flow's machine, so the field is controlled by its context and each edit goes out
 * as an event. Checking, resending and their progress are likewise read from the machine.
 */
import { VerificationCode } from "../../kit/forms/small-fields.tsx";
import { EMAIL_CODE_LENGTH } from "../../sign-in/email-codes.ts";
import { ResendButton } from "../../sign-in/parts/resend-button.tsx";
import { Address, ErrorLine, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { isIn } from "../machine/welcome-selectors.ts";

/**
 * The password screen's state counts as checking too, so the button doesn't flicker back to idle
 * if this step is still drawn once the code is accepted.
 */
const isChecking = isIn("queryWhetherEmailVerificationCodeIsValid", "screens.signUpPassword");
const isResending = isIn("resendEmailVerificationCode");

/**
 * Makes " ab12 " into "AB12", so stray spaces and letter case don't matter.
 */
const toCode = (text: string) => text.trim().toUpperCase();

export function EmailVerification() {
  const { state, context, send } = useWelcomeFlowActor();
  const { email, error, verificationData, funnelId } = context;
  const { emailVerificationCode: code } = verificationData;
  const report = useReport();
  const setCode = (data: string) => send({ type: "CHANGE_EMAIL_VERIFICATION_CODE", data });
  // The event carries no code, so the machine has to hold the code already.
  const submit = () => {
    send({ type: "CHECK_IF_EMAIL_VERIFICATION_CODE_IS_VALID" });
    report("verificationCodeSubmitted", { funnelId });
  };

  // Typed text that is longer than EMAIL_CODE_LENGTH after trimming is ignored, and the field
  // keeps its former value.
  return (
    <Step
      title="Check your email"
      description={
        <>
          Enter the 8-digit code from the inbox sent to <Address email={email} />
        </>
      }
      onSubmit={submit}
    >
      <VerificationCode
        fullWidth
        autoFocus
        value={code}
        error={Boolean(error)}
        onChange={({ target }) =>
          toCode(target.value).length <= EMAIL_CODE_LENGTH && setCode(toCode(target.value))
        }
        onPaste={(text) => {
          // Submitting an empty code would use up one of the few tries.
          if (!toCode(text)) return;
          // The code must be sent before submit, which checks whatever the machine holds at that
          // moment.
          setCode(toCode(text));
          submit();
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={isChecking(state)} disabled={!code || isResending(state)}>
        Continue
      </SubmitButton>
      <ResendButton
        codes={verificationData}
        error={error}
        showRecaptcha={context.uiState.showRecaptcha}
        isSending={isResending(state)}
        send={send}
      />
    </Step>
  );
}
