import { useEffect, useState } from "react";
import { ResetEmblem, SentMailEmblem } from "../../kit/icons/emblems.tsx";
import { isIn } from "../form/sign-in-states.ts";
import type { SignInMachine } from "../form/use-sign-in-machine.ts";
import { ForgotPassword } from "../parts/forgot-password.tsx";
import { Address, Step, SubmitButton } from "../parts/step.tsx";

/** So that the user sees the button at work, and can still go back. */
const SEND_DELAY_MS = 1000;

export function ForgotPasswordPanel({ state, send }: SignInMachine) {
  const { email, error } = state.context;
  const [pressedFor, setPressedFor] = useState<string>();
  useEffect(() => {
    if (pressedFor === undefined) return;
    const timer = setTimeout(() => {
      send({ type: "FORGOT_PASSWORD", data: { resetPasswordValue: pressedFor } });
      setPressedFor(undefined);
    }, SEND_DELAY_MS);
    return () => clearTimeout(timer);
  }, [pressedFor, send]);

  return (
    <ForgotPassword
      picture={ResetEmblem}
      email={email}
      error={error}
      progress={pressedFor !== undefined || isIn(state, "resettingPassword")}
      clearError={() => send({ type: "CLEAR_ERROR" })}
      onSubmit={setPressedFor}
    />
  );
}

export function ResetLinkSentPanel({ state, send }: SignInMachine) {
  return (
    <Step
      picture={SentMailEmblem}
      title="Look for an email in your inbox"
      description={
        <>
          An email with instructions has been sent to <Address email={state.context.email} />
        </>
      }
      onSubmit={() => send({ type: "BACK" })}
    >
      <SubmitButton autoFocus>Go to Log in</SubmitButton>
    </Step>
  );
}
