/*
 * Two steps that offer the other way in when the email turns out to have, or not to have, an
 * account. Both read the email from the welcome flow's context and only send events; the state
 * machine decides which screen comes next.
 */
import { Address, SecondButton, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { startAuthorizationScreenSelectors } from "../machine/welcome-selectors.ts";

// For a user who has taken the wrong one of sign-up and log-in.

export function AlreadyHaveAccount() {
  const { state, context, send } = useWelcomeFlowActor();
  // Submitting goes on to log-in, and the other button returns to sign-up for another email. The
  // progress comes from the machine's state, not from local state.
  return (
    <Step
      title="You already have an account"
      description={
        <>
          Enter the encryption password for <Address email={context.email} />
        </>
      }
      onSubmit={() => send({ type: "GO_TO_LOG_IN_SCREEN" })}
    >
      <SubmitButton autoFocus progress={startAuthorizationScreenSelectors(state).isLoading}>
        Enter encryption password
      </SubmitButton>
      <SecondButton onClick={() => send({ type: "GO_TO_SIGN_UP_SCREEN" })}>
        Sign up with a different email
      </SecondButton>
    </Step>
  );
}

export function DontHaveAccount() {
  const { context, send } = useWelcomeFlowActor();
  // The mirror image: submitting leads to sign-up and the second button to log-in. No progress is
  // shown.
  return (
    <Step
      title="You don't have an account yet"
      description={
        <>
          We couldn't find an account associated with <Address email={context.email} />
        </>
      }
      onSubmit={() => send({ type: "GO_TO_SIGN_UP_SCREEN" })}
    >
      <SubmitButton autoFocus>Create an account</SubmitButton>
      <SecondButton onClick={() => send({ type: "GO_TO_LOG_IN_SCREEN" })}>
        Log in with a different email
      </SecondButton>
    </Step>
  );
}
