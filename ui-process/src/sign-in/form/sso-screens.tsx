/*
 * Shows the steps after a sign-on in which the user sets or enters the data password. The form's
 * context supplies the sign-on data and the authorization type that selects the screen; the
 * password itself stays in the local state of that screen. Sign-up and log-in run their request
 * through useSubmission, which provides the error and the progress shown, and then report to the
 * form through its actions.
 */
import { mdiContentSaveOutline, mdiShieldLockOutline } from "@mdi/js";
import { useState } from "react";
import { ssoSignUp } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { failureOf, RequestError } from "#shared/failure.ts";
import { redirectToSynchronization } from "../../base/desktop/external-links.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { HelperText } from "../../kit/forms/helper-text.tsx";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import {
  capitalize,
  replaceCaseSensitiveAccordingly,
  ENCRYPTION_PASSWORD_DISPLAY as term,
} from "../encryption-password.ts";
import { FeatureCard } from "../parts/feature-card.tsx";
import { PasswordField, RememberMe } from "../parts/fields.tsx";
import { ErrorLine, Link, Note, Step, SubmitButton } from "../parts/step.tsx";
import { PasswordStrength } from "../password-strength/password-strength.tsx";
import { usePasswordStrength } from "../password-strength/use-password-strength.ts";
import { isAccessBlockedError } from "../sign-in-errors.ts";
import { askForResetLink } from "./reset-password-dialogs.ts";
import { showBlockedAccess, useAuthFormContext } from "./use-authorization-form.ts";
import { useSubmission } from "./use-submission.ts";

/**
 * Created once at module level: a component type made during rendering would be new each time, and
 * React would mount the icon again.
 */
const StrongIcon = createPathIcon("StrongIcon", mdiShieldLockOutline, 20);
const SaveIcon = createPathIcon("SaveIcon", mdiContentSaveOutline, 20);

/** What follows a sign-on: a provider names the user, but only their password opens the vaults. */
export function SsoScreens() {
  const { authorizationType } = useAuthFormContext().state;
  if (authorizationType === "sso-info") return <SsoInfo />;
  // Log-in is the fallback for every remaining type, including "sso-link", for which SsoLogIn adds
  // a hint.
  return authorizationType === "sso-signup" ? <SsoSignUp /> : <SsoLogIn />;
}

/**
 * Sends no request; submitting only asks the form to open the step that sets the password.
 */
function SsoInfo() {
  const { actions } = useAuthFormContext();
  return (
    <Step title="Setting your data encryption" onSubmit={actions.openSetPassphrase}>
      <FeatureCard
        icon={StrongIcon}
        title={`Create a strong ${term}`}
        description={`Your account data security depends on the strength of your ${term}. ${capitalize(term)}s that are too short, too simple, or consist of dictionary words are easily guessed.`}
      />
      <FeatureCard
        icon={SaveIcon}
        title={`Save your ${term} somewhere safe`}
        description={
          <>
            Due to our advanced end-to-end encryption, we cannot access your {term}. If you lose it, we are
            unable to restore your account data. <Link onClick={redirectToSynchronization}>Learn more.</Link>
          </>
        }
      />
      <SubmitButton autoFocus>Set the {term}</SubmitButton>
    </Step>
  );
}

function SsoSignUp() {
  const runner = useWorkflows();
  const { state, actions } = useAuthFormContext();
  // Empty strings stand in while there is no sign-on data, so the screen can still render.
  const { email = "", firebaseToken = "" } = state.ssoData ?? {};
  const [password, setPassword] = useState("");
  // The verdict is taken out for the submit button and the handler; the remaining values go to the
  // strength display as they are.
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(password, { email });
  const { error, isSubmitting, submit } = useSubmission();

  const signUp = async () => {
    const { authMethod } = state;
    await dispatchRequest(runner, ssoSignUp, {
      firebaseToken,
      password,
      email,
      rememberPassword: true,
      authMethod,
    });
    // Reached only once the request has succeeded. A rejection skips it and passes to submit, so
    // the form never hears of a sign-up that failed.
    actions.handleSignUp(email);
  };
  // The handler checks the strength as well as the button, so a weak password starts no request
  // however the form is submitted.
  return (
    <Step title="Setting your data encryption" onSubmit={() => isPasswordValidForSignUp && submit(signUp)}>
      <PasswordField required label={`Set data ${term}`} value={password} onChange={setPassword} />
      <PasswordStrength {...strength} />
      <ErrorLine error={error} />
      <SubmitButton disabled={!isPasswordValidForSignUp} progress={isSubmitting}>
        Done
      </SubmitButton>
    </Step>
  );
}

function SsoLogIn() {
  const runner = useWorkflows();
  const { state, actions } = useAuthFormContext();
  const { accessToken, isRememberPassword: rememberPassword } = state;
  const { email: username = "", firebaseToken } = state.ssoData ?? {};
  const [password, setPassword] = useState("");
  // The setter is needed because the reset link works outside submit and has to show its failures
  // on the same error line.
  const { error, setError, isSubmitting, submit } = useSubmission("Enter Passphrase");

  const logIn = async () => {
    try {
      await actions.handleSignIn({ accessToken, username, firebaseToken, password, rememberPassword });
    } catch (thrown) {
      // The status is carried over so that the new error can still be told apart by it; only the
      // wording changes.
      const { status, message } = failureOf(thrown);
      // The user has typed no name here, so none can be wrong.
      const words = "username/password|email or password|password";
      throw new RequestError({ status, message: replaceCaseSensitiveAccordingly(message, words, term) });
    }
  };
  // Catches everything itself, since no submission surrounds it. A cancelled dialog is no failure
  // and leaves the error line as it was.
  const reset = () =>
    askForResetLink(runner, `Reset ${term}`, username).catch((thrown) => {
      if (thrown instanceof UserCancelDialogueError) return;
      setError(new RequestError({ status: failureOf(thrown).status, message: "Something went wrong" }));
      // Tests the error that was thrown, not the general one shown above, which keeps nothing but
      // the status.
      if (isAccessBlockedError(thrown)) showBlockedAccess(runner);
    });

  // Any password that is not empty can be submitted: it exists already, so the strength rule of
  // the sign-up does not apply.
  return (
    <Step title={`Enter data ${term}`} onSubmit={() => submit(logIn)}>
      <PasswordField required label={`Data ${term}`} value={password} onChange={setPassword} />
      {state.authorizationType === "sso-link" && (
        <HelperText disableMargin>Your data {term} is your Vellmar password</HelperText>
      )}
      <RememberMe checked={rememberPassword} onChange={actions.setIsRememberPassword} />
      <ErrorLine error={error} />
      <SubmitButton disabled={!password} progress={isSubmitting}>
        Continue
      </SubmitButton>
      <Note>
        <Link onClick={reset}>Forgot {term}?</Link>
      </Note>
    </Step>
  );
}
