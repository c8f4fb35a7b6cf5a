import { mdiContentPaste } from "@mdi/js";
import { useEffect } from "react";
import { useSelector } from "react-redux";
import { signUpEmailVerificationTreatmentSelector } from "#shared/feature-toggles.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { redirectToOtherTypeSupportFormPage } from "../../base/desktop/external-links.ts";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { VerificationCode } from "../../kit/forms/small-fields.tsx";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { EnvelopeEmblem } from "../../kit/icons/emblems.tsx";
import { useCaptcha } from "../captcha/use-captcha.tsx";
import * as states from "../form/sign-in-states.ts";
import type { SignInMachine } from "../form/use-sign-in-machine.ts";
import { EmailField } from "../parts/fields.tsx";
import { OwnServiceNote } from "../parts/own-service-note.tsx";
import { ResendButton } from "../parts/resend-button.tsx";
import { Address, ErrorLine, Link, Note, Step, SubmitButton } from "../parts/step.tsx";
import { badRequestError, isEmailDeliveryError } from "../sign-in-errors.ts";
import { useReport, useReportOpened } from "../use-report.ts";
import type { VariantProps } from "./start-panel.tsx";

const PasteIcon = createPathIcon("PasteIcon", mdiContentPaste);
/** After so many mails, one more will hardly help. */
const MAILS_BEFORE_SUPPORT = 2;

const useStyles = defineStyles()({
  code: { position: "relative" },
  paste: { position: "absolute", top: 11, right: 10 },
});

export function EmailPanel({ state, send, variant, isSignUp }: VariantProps) {
  const { email, error, showRecaptcha } = state.context;
  const treatment = useSelector(signUpEmailVerificationTreatmentSelector);
  useEffect(() => {
    send({ type: "CHANGE_SIGN_UP_EMAIL_VERIFICATION_EXPERIMENT", data: treatment === "email_verification" });
  }, [treatment, send]);
  useReportOpened("enterEmailScreenOpened", { authMethod: "Email" });
  const captcha = useCaptcha({
    isRequired: showRecaptcha,
    send,
    onSubmit: () => send({ type: isSignUp ? "CHECK_IF_EMAIL_AVAILABLE" : "LOG_IN" }),
  });
  const isBusy = states.isCheckingUserEmail(state) || states.isSendingEmailVerificationCode(state);

  return (
    <Step
      picture={variant.emailPicture}
      {...(isSignUp ? variant.signUp : variant.logIn)}
      onSubmit={captcha.submit}
    >
      <EmailField
        value={email}
        error={Boolean(error)}
        // The address that is being checked must be the one that goes on.
        slotProps={{ htmlInput: { readOnly: isBusy } }}
        onChange={(data) => {
          send({ type: "CHANGE_EMAIL", data });
          if (badRequestError(error)) send({ type: "CLEAR_ERROR" });
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={isBusy || captcha.isSolving} disabled={!email}>
        Continue
      </SubmitButton>
      {isSignUp && <OwnServiceNote />}
      {captcha.field}
    </Step>
  );
}

export function EmailCodePanel({ state, send }: SignInMachine) {
  const { classes } = useStyles();
  const report = useReport();
  const { context } = state;
  const { email, emailVerificationCode: code, error } = context;
  useReportOpened("verifyYourEmailScreenOpened");
  const isUndelivered = isEmailDeliveryError(error);
  const setCode = (data: string) => send({ type: "CHANGE_EMAIL_VERIFICATION_CODE", data });
  const paste = () =>
    windowClipboard.readText().then(
      (text) => setCode(text.trim()),
      () => {},
    );

  return (
    <Step
      picture={EnvelopeEmblem}
      title="Check your email"
      description={
        <>
          Enter the 8-character code from the inbox sent to <Address email={email} />
        </>
      }
      onSubmit={() => {
        send({ type: "CHECK_IF_EMAIL_VERIFICATION_CODE_IS_VALID" });
        report("verificationCodeSubmitted");
      }}
    >
      <div className={classes.code}>
        <VerificationCode
          fullWidth
          autoFocus
          value={code}
          error={Boolean(error) && !isUndelivered}
          onChange={({ target }) => setCode(target.value)}
        />
        <IconButton size="medium" aria-label="Paste code" className={classes.paste} onClick={paste}>
          <PasteIcon />
        </IconButton>
      </div>
      <ErrorLine error={isUndelivered ? undefined : error} />
      <SubmitButton progress={states.isCheckingEmailVerificationCode(state)} disabled={!code}>
        Continue
      </SubmitButton>
      <ResendButton
        codes={context}
        error={error}
        showRecaptcha={context.showRecaptcha}
        isSending={states.isSendingEmailVerificationCode(state)}
        send={send}
      />
      {(isUndelivered || context.emailVerificationRequestReplays > MAILS_BEFORE_SUPPORT) && (
        <Note small>
          Didn’t get the code? <Link onClick={redirectToOtherTypeSupportFormPage}>Contact support</Link>.
        </Note>
      )}
    </Step>
  );
}
