/*
 * Lets a user with an ended session back in, by password or by enterprise sign-on. It has two
 * stages: a collapsed one that offers both ways, and an expanded one with the password. The email
 * is fixed, while password and remember flag live in the shared form state. A refused log-in leads
 * to a second question, whether the account still exists, and the answer decides between the plain
 * error and an offer to sign up again.
 */
import { useEffect, useState } from "react";
import { queryWhetherEmailIsAvailable } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { failureOf } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { FormWarning } from "../../kit/forms/helper-text.tsx";
import { EmailField, PasswordField, RememberMe } from "../parts/fields.tsx";
import { EnterpriseButton } from "../parts/provider-buttons.tsx";
import { ErrorLine, Link, Note, SecondButton, Step, SubmitButton } from "../parts/step.tsx";
import { unauthorizedError } from "../sign-in-errors.ts";
import { useCloudServiceAddress } from "../use-cloud-service-address.ts";
import { FormBackButton } from "./form-back-button.tsx";
import { runPasswordReset } from "./reset-password-dialogs.ts";
import { useAuthFormContext } from "./use-authorization-form.ts";
import { useSubmission } from "./use-submission.ts";

/** For the user whose data is on this device and whose session has ended. */
export function ReLoginForm({ email }: { email: string }) {
  const runner = useWorkflows();
  const { state, actions } = useAuthFormContext();
  const { error, setError, isSubmitting, submit } = useSubmission("Log In");
  // A known email opens the password stage at once; an empty one starts collapsed.
  const [isExpanded, setExpanded] = useState(email !== "");
  const [isAccountGone, setAccountGone] = useState(false);
  const password = state.initialPassword ?? "";
  // The getter is passed, not called, so React reads the stored address once, when the form
  // mounts.
  const [formerService] = useState(LocalStorage.getServiceOfAccount);
  // Warns only when both addresses are known and differ. While the current one is undefined, the
  // former stands in for it, the two compare equal and no warning appears.
  const isElsewhere = formerService !== "" && formerService !== (useCloudServiceAddress() ?? formerService);
  // A log-in in another window also ends the sign-on that was begun here.
  useEffect(() => actions.resetSsoListener, []);

  // An error belongs to the stage it arose in, so it goes when the stage changes.
  const showStage = (isNowExpanded: boolean) => {
    setError(undefined);
    setExpanded(isNowExpanded);
  };
  const logIn = () => {
    // A sign-on that was begun earlier stops being listened for, so it can't complete alongside
    // this log-in.
    actions.resetSsoListener();
    return submit(async () => {
      try {
        await actions.handleSignIn({ username: email, password, rememberPassword: state.isRememberPassword });
      } catch (failure) {
        // Wrapped in a function so that `attemptAsync` starts the query and turns its rejection
        // into a result instead of letting it replace the original failure.
        const isAvailable = () =>
          dispatchRequest(runner, queryWhetherEmailIsAvailable, { email, purpose: "log-in" });
        // A refusal may mean a wrong password or a deleted account. If the query for a free email
        // succeeds, nobody holds the address any more and the account counts as gone; if it fails,
        // for whatever reason, the normal error is shown.
        if (unauthorizedError(failure)) setAccountGone((await attemptAsync(isAvailable)).ok);
        // Thrown on in either case, so that `submit` learns that the log-in failed.
        throw failure;
      }
    });
  };
  // Runs outside `submit`, so it has to clear the old error and store a new one itself.
  const signOn = () => {
    setError(undefined);
    actions.signInWithEnterpriseSso(email).catch((failure) => setError(failureOf(failure)));
  };

  // In the collapsed stage submitting only opens the password field, which is why the button needs
  // no email or password there. Once expanded, it stays disabled until both are present. When the
  // account is gone, the warning takes the place of the error line.
  return (
    <Step
      title="Log In"
      description={"Your session has expired.\nPlease log in to continue using Vellmar."}
      onSubmit={isExpanded ? logIn : () => showStage(true)}
    >
      {isElsewhere && (
        <FormWarning>
          Your account is at {formerService}, but Vellmar was started without this address. To go on there,
          quit and start it with BACKEND_URL={formerService}.
        </FormWarning>
      )}
      <EmailField value={email} autoFocus={!isExpanded} slotProps={{ htmlInput: { readOnly: true } }} />
      {isExpanded && (
        <>
          <PasswordField required value={password} onChange={(text) => actions.updateForm(email, text)} />
          <RememberMe checked={state.isRememberPassword} onChange={actions.setIsRememberPassword} />
        </>
      )}
      <ErrorLine error={isAccountGone ? undefined : error} />
      {isAccountGone && (
        <FormWarning>
          There is no account with this address any more.{" "}
          <Link onClick={actions.openSignUp}>Sign up again</Link> to keep what is on this device.
        </FormWarning>
      )}
      <SubmitButton disabled={isExpanded && !(email && password)} progress={isSubmitting}>
        {isExpanded ? "Continue" : "Continue with email"}
      </SubmitButton>
      {isExpanded ? (
        <Note>
          <Link disabled={isSubmitting} onClick={() => runPasswordReset(runner, email)}>
            Forgot password?
          </Link>
        </Note>
      ) : (
        <EnterpriseButton onClick={signOn} />
      )}
      <SecondButton onClick={actions.handleSignOut}>Log out</SecondButton>
      {isExpanded && <FormBackButton onClick={() => showStage(false)} />}
    </Step>
  );
}
