import type { SignInMachine } from "../form/use-sign-in-machine.ts";
import { PolicySection } from "../parts/policy-section.tsx";
import { ProviderButtons } from "../parts/provider-buttons.tsx";
import { ErrorLine, Link, Note, Step, SubmitButton } from "../parts/step.tsx";
import { useReportOpened } from "../use-report.ts";
import type { flowVariants } from "./flow-variants.ts";

export interface StartOptions {
  showLoginButton?: boolean;
  /** The line under the log-in start, and its link. */
  actionDescription?: string;
  actionButtonText?: string;
  /** For reports only. */
  createAccountScreenType?: string;
  teamWizardEntryType?: string;
}

export interface VariantProps extends SignInMachine {
  variant: (typeof flowVariants)["vaults"];
  isSignUp: boolean;
}

export function StartPanel({
  state,
  send,
  variant,
  isSignUp,
  showLoginButton = true,
  actionDescription = "Don't have Vellmar vault yet?",
  actionButtonText = "Set up your vault",
  createAccountScreenType,
  teamWizardEntryType,
}: StartOptions & VariantProps) {
  useReportOpened(
    isSignUp ? "createAccountScreenOpened" : "logInScreenOpened",
    isSignUp ? { createAccountScreenType, teamWizardEntryType } : { loginType: "login" },
  );
  return (
    <Step
      picture={variant.startPicture}
      {...(isSignUp ? variant.signUp : variant.logIn)}
      onSubmit={() => send({ type: isSignUp ? "GO_TO_SIGN_UP_EMAIL_SCREEN" : "GO_TO_LOG_IN_EMAIL_SCREEN" })}
    >
      <ProviderButtons
        ways={isSignUp ? ["google", "apple"] : ["enterprise", "google", "apple"]}
        prefix={isSignUp ? "Sign up with " : "Continue with "}
        send={send}
      />
      <ErrorLine error={state.context.error} />
      <SubmitButton autoFocus>Continue with email</SubmitButton>
      {isSignUp && <PolicySection separator="dot" />}
      {isSignUp && showLoginButton && (
        <Note>
          Already using Vellmar?{" "}
          <Link onClick={() => send({ type: "GO_TO_LOG_IN_START_SCREEN" })}>Log In</Link>
        </Note>
      )}
      {!isSignUp && (
        <Note>
          {actionDescription}{" "}
          <Link onClick={() => send({ type: "GO_TO_SIGN_UP_START_SCREEN" })}>{actionButtonText}</Link>
        </Note>
      )}
    </Step>
  );
}
