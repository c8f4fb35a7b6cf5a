/*
 * Draws the first screen of the account part, where the user picks a provider or enters an email,
 * and the waiting screen shown for a chosen provider. One component serves both logging in and
 * signing up, told apart by isSignUpFlow in the flow's context. Nothing is stored here: values
 * come from the context, the busy and disabled flags are derived from the machine's state by
 * selectors, and what the user does goes back as events.
 */
import { Margin } from "../../kit/layout/small-frames.tsx";
import { useCaptcha } from "../../sign-in/captcha/use-captcha.tsx";
import { EmailField } from "../../sign-in/parts/fields.tsx";
import { OwnServiceNote } from "../../sign-in/parts/own-service-note.tsx";
import { PolicySection } from "../../sign-in/parts/policy-section.tsx";
import { HorizontalDivider, ProviderButtons } from "../../sign-in/parts/provider-buttons.tsx";
import { ErrorLine, Link, Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { WaitingForSso } from "../../sign-in/parts/waiting-for-sso.tsx";
import { badRequestError } from "../../sign-in/sign-in-errors.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { startAuthorizationScreenSelectors } from "../machine/welcome-selectors.ts";

export function StartAuthorization() {
  const { state, context, send } = useWelcomeFlowActor();
  const { email, error } = context;
  // For a sign-up the enterprise provider is left out and the policy section appears; for a login
  // it is the other way round.
  const { isSignUpFlow, showRecaptcha } = context.uiState;
  const { isCtaDisabled, isLoading, isInputDisabled, isFlowSwitcherDisabled } =
    startAuthorizationScreenSelectors(state);
  // The email check is sent from the hook's callback, so a required captcha comes before
  // CHECK_IF_EMAIL_AVAILABLE.
  const captcha = useCaptcha({
    isRequired: showRecaptcha,
    send,
    onSubmit: () => send({ type: "CHECK_IF_EMAIL_AVAILABLE" }),
  });

  return (
    <Step
      title={isSignUpFlow ? "Welcome to Vellmar" : "Welcome back to Vellmar"}
      description="Unlock AI-powered tools, Sync, and Collaboration"
      onSubmit={captcha.submit}
    >
      <ProviderButtons
        ways={isSignUpFlow ? ["google", "apple"] : ["enterprise", "google", "apple"]}
        prefix="Continue with "
        send={send}
      />
      <HorizontalDivider text="or" />
      <EmailField
        value={email}
        disabled={isInputDisabled}
        onChange={(data) => {
          // An error that badRequestError recognises concerns what was typed before, so it goes
          // with the next edit. Other errors are not cleared from here.
          if (badRequestError(error)) send({ type: "CLEAR_ERROR" });
          send({ type: "CHANGE_EMAIL", data });
        }}
      />
      <ErrorLine error={error} />
      <SubmitButton progress={isLoading || captcha.isSolving} disabled={isCtaDisabled}>
        Continue with email
      </SubmitButton>
      <OwnServiceNote />
      {isSignUpFlow && <PolicySection />}
      <Margin top={25}>
        <Note>
          {isSignUpFlow ? "Already have an account? " : "Don’t have an account yet? "}
          <Link
            disabled={isFlowSwitcherDisabled}
            onClick={() => send({ type: isSignUpFlow ? "GO_TO_LOG_IN_SCREEN" : "GO_TO_SIGN_UP_SCREEN" })}
          >
            {isSignUpFlow ? "Log in" : "Create free account"}
          </Link>
        </Note>
      </Margin>
      {captcha.field}
    </Step>
  );
}

export function WaitingForProvider() {
  return <WaitingForSso way={useWelcomeFlowActor().context.uiState.selectedSsoProvider} spinnerSize={24} />;
}
