import { PasswordEmblem } from "../../kit/icons/emblems.tsx";
import { signUpEvent } from "../account-steps.ts";
import { useCaptcha } from "../captcha/use-captcha.tsx";
import { getAuthMethod } from "../form/authorization-state.ts";
import { isIn, isWelcomeFlowSignUpEnabled } from "../form/sign-in-states.ts";
import type { SignInMachine } from "../form/use-sign-in-machine.ts";
import { PasswordField } from "../parts/fields.tsx";
import { ErrorLine, Step, SubmitButton } from "../parts/step.tsx";
import { PasswordStrength } from "../password-strength/password-strength.tsx";
import { usePasswordStrength } from "../password-strength/use-password-strength.ts";
import { useReportOpened } from "../use-report.ts";

export function SignUpPasswordPanel({ state, send }: SignInMachine) {
  const { email, password, error, ssoData, showRecaptcha } = state.context;
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(password, { email });
  useReportOpened("setPasswordScreenOpened", { authMethod: getAuthMethod(ssoData?.provider) });
  const captcha = useCaptcha({
    isRequired: showRecaptcha && !ssoData,
    send,
    onSubmit: () => send(signUpEvent(ssoData)),
  });
  const isEnabled = isWelcomeFlowSignUpEnabled(state, isPasswordValidForSignUp);
  const isBusy = captcha.isSolving || !isIn(state, "welcomeFlow.signUpPassword");

  return (
    <Step
      picture={PasswordEmblem}
      title={"Set encryption password for\nyour vaults"}
      description="Vaults enable backup and secure sync across devices."
      onSubmit={() => isEnabled && captcha.submit()}
    >
      <PasswordField
        value={password}
        // A sign-up may be repeated with a captcha, and must then carry the password that was rated.
        slotProps={{ htmlInput: { readOnly: isBusy } }}
        onChange={(data) => send({ type: "CHANGE_PASSWORD", data })}
      />
      <ErrorLine error={error} />
      <PasswordStrength {...strength} hasLabel={false} />
      <SubmitButton progress={isBusy} disabled={!isEnabled}>
        Continue
      </SubmitButton>
      {captcha.field}
    </Step>
  );
}
