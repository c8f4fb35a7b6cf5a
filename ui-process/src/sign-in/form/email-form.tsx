/*
 * Runs sign-up and log-in by email on a single page. The sign-in machine holds the email, password
 * and error, and the surrounding form's context decides which tab is open. From both, the
 * component derives one submission at a time: sign-up through the captcha, log-in with a password,
 * or the first log-in stage that has only an email. Label, progress, enabled state and action of
 * the single submit button all come from that choice.
 */
import { useEffect, useState } from "react";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { FormWarning } from "../../kit/forms/helper-text.tsx";
import { useCaptcha } from "../captcha/use-captcha.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY } from "../encryption-password.ts";
import { EmailField, PasswordField, RememberMe } from "../parts/fields.tsx";
import { OwnServiceNote } from "../parts/own-service-note.tsx";
import { PolicySection } from "../parts/policy-section.tsx";
import { HorizontalDivider, ProviderButtons } from "../parts/provider-buttons.tsx";
import { ErrorLine, Link, Note, Step, SubmitButton } from "../parts/step.tsx";
import { PasswordStrength } from "../password-strength/password-strength.tsx";
import { usePasswordStrength } from "../password-strength/use-password-strength.ts";
import { isUserAlreadyExists } from "../sign-in-errors.ts";
import { EncryptionPasswordNote } from "./encryption-password-note.tsx";
import { runPasswordReset } from "./reset-password-dialogs.ts";
import * as states from "./sign-in-states.ts";
import { useAuthFormContext } from "./use-authorization-form.ts";
import { useSignInMachine } from "./use-sign-in-machine.ts";

const useStyles = defineStyles()({
  tabs: { display: "flex", gap: 5, marginBottom: 15, "& > *": { flex: 1 } },
});

/**
 * Switching tabs only changes the authorization type in the form's context. The machine belongs to
 * `EmailForm`, which stays mounted, so what was typed survives the switch.
 */
function Tabs({ isSignUp }: { isSignUp: boolean }) {
  const { actions } = useAuthFormContext();
  const tab = (label: string, isActive: boolean, onClick: () => void) => (
    <Button
      role="tab"
      aria-selected={isActive}
      variant={isActive ? "contained" : "ghost"}
      color={isActive ? "regular" : "regularLight"}
      onClick={onClick}
    >
      {label}
    </Button>
  );
  return (
    <div role="tablist" className={useStyles().classes.tabs}>
      {tab("Sign up", isSignUp, actions.openSignUp)}
      {tab("Log in", !isSignUp, actions.openSignIn)}
    </div>
  );
}

/** Sign-up and log-in on one page, with a tab each. */
export function EmailForm({ isReLogin }: { isReLogin: boolean }) {
  const runner = useWorkflows();
  const { state: form, actions } = useAuthFormContext();
  // The known email is filled in only for a re-login; otherwise the field starts empty.
  const { state, send } = useSignInMachine({ email: isReLogin ? form.initialEmail : "" });
  const { email, password, error } = state.context;
  // Everything but "login" counts as sign-up, so "signup-only" gets the sign-up page, but without
  // tabs, because `showTabs` is false for it.
  const isSignUp = form.authorizationType !== "login";
  const [rememberPassword, setRememberPassword] = useState(true);
  // While logging in, an empty text is passed, so an existing password isn't rated. The hook
  // itself must run on every render.
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(isSignUp ? password : "", { email });
  // `isRequired` stays false, so the captcha never submits by itself here. `isAlwaysUsed` draws
  // its field on both tabs, but only sign-up goes through `captcha.submit`.
  const captcha = useCaptcha({
    isRequired: false,
    isAlwaysUsed: true,
    send,
    // When the captcha field is present, this runs after the token was sent to the machine as
    // CHANGE_CAPTCHA, so the sign-up can carry it.
    onSubmit: () => send({ type: "SIGN_UP" }),
  });
  // An error from one tab would make no sense on the other, such as "already exists" after a
  // change to log-in.
  useEffect(() => send({ type: "CLEAR_ERROR" }), [isSignUp]);

  // The choice to remember the password lives outside the machine and has to travel with the
  // event.
  const logIn = () => send({ type: "LOG_IN_WITH_EMAIL", data: { rememberPassword, reLogIn: isReLogin } });
  // The order of the cases matters: sign-up is settled first, so the two log-in cases below can
  // rely on the log-in tab being open.
  const describeSubmission = () => {
    if (isSignUp) {
      // Solving the captcha comes before the machine starts to sign up, so both phases count as
      // progress; otherwise the button would look idle while a token is fetched.
      const progress = captcha.isSolving || states.isSigningUp(state);
      const isEnabled = states.isSignUpEnabled(state, isPasswordValidForSignUp);
      return { label: "Sign up with email", progress, isEnabled, run: captcha.submit };
    }
    // The machine has reached the stage with a password, so submitting now sends the credentials.
    if (states.isLogInWithEmail(state)) {
      const [progress, isEnabled] = [
        states.isLoggingInWithEmail(state),
        states.isLogInWithEmailEnabled(state),
      ];
      return { label: "Continue with email", progress, isEnabled, run: logIn };
    }
    // The first stage knows only the email and asks whether it belongs to an enterprise sign-on.
    // With an empty field the label is "Continue with email", to set it apart from the provider
    // buttons shown below it; once something is typed, it is just "Continue".
    return {
      label: email ? "Continue" : "Continue with email",
      progress: states.isQueryingWhetherUserESSO(state),
      isEnabled: states.isLogInEnabled(state),
      run: () => send({ type: "LOG_IN" }),
    };
  };
  const { label, progress, isEnabled, run } = describeSubmission();
  const isAsked = states.shouldDisplayPasswordInput(state, isSignUp);

  // Submission checks `isEnabled` itself and doesn't rest on the disabled button alone. The `key`
  // on the email field remounts it when the type changes, while its value stays in the machine. An
  // "already exists" error is kept out of `ErrorLine`, because on the sign-up tab the warning with
  // a link to log in stands for it.
  return (
    <Step onSubmit={() => isEnabled && run()}>
      {form.showTabs && <Tabs isSignUp={isSignUp} />}
      <EmailField
        key={form.authorizationType}
        value={email}
        onChange={(data) => send({ type: "CHANGE_EMAIL", data })}
      />
      {isSignUp && isUserAlreadyExists(error) && (
        <FormWarning>
          There is an account with this email already.{" "}
          <Link onClick={actions.openSignIn}>Log in instead</Link>
        </FormWarning>
      )}
      {isAsked && (
        <PasswordField
          label={capitalize(ENCRYPTION_PASSWORD_DISPLAY)}
          autoFocus={!isSignUp}
          // The sign-up that follows the captcha must carry the password that was rated.
          slotProps={{ htmlInput: { readOnly: captcha.isSolving } }}
          value={password}
          onChange={(data) => send({ type: "CHANGE_PASSWORD", data })}
        />
      )}
      {isAsked && isSignUp && <PasswordStrength {...strength} />}
      {isAsked && !isSignUp && <RememberMe checked={rememberPassword} onChange={setRememberPassword} />}
      <ErrorLine error={isUserAlreadyExists(error) ? undefined : error} />
      {isAsked && isSignUp && <EncryptionPasswordNote />}
      <SubmitButton progress={progress} disabled={!isEnabled}>
        {label}
      </SubmitButton>
      {isSignUp && <OwnServiceNote />}
      {!isSignUp && email && (
        <Note>
          <Link disabled={states.isSubmitting(state)} onClick={() => runPasswordReset(runner, email)}>
            Forgot password?
          </Link>
        </Note>
      )}
      {!email && (
        <>
          <HorizontalDivider text="or" />
          <ProviderButtons
            ways={isSignUp ? ["apple", "google"] : ["apple", "google", "enterprise"]}
            prefix={isSignUp ? "Sign up with " : "Continue with "}
            send={send}
          />
        </>
      )}
      {form.showSignUpPolicy && <PolicySection lead={<div>By signing up, you agree to the Vellmar</div>} />}
      {captcha.field}
    </Step>
  );
}
