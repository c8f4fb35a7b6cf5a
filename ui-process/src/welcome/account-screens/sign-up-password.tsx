/*
 * Draws the two password steps of the sign-up: choosing the encryption password, then confirming
 * that it was saved. The password itself lives in the flow's context: an edit goes out as
 * CHANGE_PASSWORD, comes back as context.password, and is rated there by usePasswordStrength
 * together with the email. That verdict opens the way to the confirmation. There, submitting goes
 * through the captcha hook first, and the sign-up event is sent from the hook's onSubmit.
 */
import { mdiAlertOutline, mdiContentSaveOutline, mdiSafeSquareOutline } from "@mdi/js";
import { useEffect, useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { signUpEvent } from "../../sign-in/account-steps.ts";
import { useCaptcha } from "../../sign-in/captcha/use-captcha.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY } from "../../sign-in/encryption-password.ts";
import { PasswordField } from "../../sign-in/parts/fields.tsx";
import { ErrorLine, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { PasswordStrength } from "../../sign-in/password-strength/password-strength.tsx";
import { usePasswordStrength } from "../../sign-in/password-strength/use-password-strength.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { isSigningUpSelector } from "../machine/welcome-selectors.ts";

/**
 * The newline in the first text breaks the line on screen only because the card sets white-space
 * to pre-line.
 */
const notes = [
  [
    createPathIcon("VaultIcon", mdiSafeSquareOutline, 16),
    "Your vaults are encrypted using your\nencryption password",
  ],
  [
    createPathIcon("LossIcon", mdiAlertOutline, 16),
    "Vellmar cannot recover data in your vaults if you lose your encryption password",
  ],
  [
    createPathIcon("SaveIcon", mdiContentSaveOutline, 16),
    "Save it in a safe place, such as a password manager",
  ],
] as const;

const useStyles = defineStyles()({
  // The meter's lines come and go under the field, which must not move while the user types.
  steady: { marginTop: "min(110px, 12vh)" },
  card: {
    display: "grid",
    gridTemplateColumns: "16px 1fr",
    alignItems: "center",
    gap: "20px 15px",
    marginBottom: 10,
    padding: 20,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--welcome-surface-high)",
    whiteSpace: "pre-line",
  },
});

export function SignUpPassword() {
  const { context, send } = useWelcomeFlowActor();
  const { email, password, error } = context;
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(password, { email });
  // Enter right after typing counts once the password has passed.
  const [isEnterPending, setEnterPending] = useState(false);
  // The verdict is tested here as well as on the button, because the effect below also calls this,
  // possibly while the password still fails.
  const goOn = () => isPasswordValidForSignUp && send({ type: "GO_TO_PASSWORD_CONFIRMATION_SCREEN" });
  // Runs when the verdict flips, not at each key, and so redeems an Enter that came too early with
  // the goOn of the current render.
  useEffect(() => {
    if (isEnterPending) goOn();
  }, [isPasswordValidForSignUp]);
  // An edit withdraws a waiting Enter, so it cannot confirm text typed after it. Here password is
  // still the value before the edit: from nothing to "a" starts the highlight, from "a" to "ab"
  // sends just CHANGE_PASSWORD, and clearing the field stops the highlight.
  const change = (data: string) => {
    setEnterPending(false);
    if (data && !password) send({ type: "HIGHLIGHT_VAULT_IMAGE" });
    if (!data) send({ type: "STOP_HIGHLIGHTING_VAULT_IMAGE" });
    send({ type: "CHANGE_PASSWORD", data });
  };
  return (
    <Step
      title={"Set encryption password for\nyour vaults"}
      description="Vaults enable backup and secure sync across devices."
      className={useStyles().classes.steady}
      onSubmit={goOn}
    >
      <PasswordField
        label={capitalize(ENCRYPTION_PASSWORD_DISPLAY)}
        value={password}
        onChange={change}
        onKeyDown={(event) => {
          // With a password that has passed, Enter keeps its default and submits the form.
          if (event.key !== "Enter" || isPasswordValidForSignUp) return;
          // If the password passes at this very moment, the rest of the key press would confirm the next step, too.
          event.preventDefault();
          setEnterPending(true);
        }}
      />
      <ErrorLine error={error} />
      <PasswordStrength {...strength} hasLabel={false} alwaysLight />
      <SubmitButton disabled={!isPasswordValidForSignUp}>Continue</SubmitButton>
    </Step>
  );
}

export function PasswordConfirmation() {
  const { state, context, send } = useWelcomeFlowActor();
  const { ssoData, error, uiState } = context;
  // A sign-up through SSO needs no captcha here, even while showRecaptcha is set.
  const captcha = useCaptcha({
    isRequired: uiState.showRecaptcha && !ssoData?.isSsoSignUp,
    send,
    onSubmit: () => send(signUpEvent(ssoData)),
  });
  return (
    <Step title="Initializing Personal vault" onSubmit={captcha.submit}>
      <div className={useStyles().classes.card}>
        {notes.flatMap(([NoteIcon, text]) => [
          <NoteIcon key={NoteIcon.displayName} />,
          <Typography key={text}>{text}</Typography>,
        ])}
      </div>
      <ErrorLine error={error} />
      <SubmitButton autoFocus progress={isSigningUpSelector(state) || captcha.isSolving}>
        I saved my encryption password
      </SubmitButton>
      {captcha.field}
    </Step>
  );
}
