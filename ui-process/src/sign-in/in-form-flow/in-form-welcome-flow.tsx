import { useLayoutEffect } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { FormBackButton } from "../form/form-back-button.tsx";
import { isIn, isWaitingForSso } from "../form/sign-in-states.ts";
import { useAuthFormContext } from "../form/use-authorization-form.ts";
import { useFormHandOver } from "../form/use-form-hand-over.ts";
import { useSignInMachine } from "../form/use-sign-in-machine.ts";
import { StepLayer } from "../parts/step.tsx";
import { WaitingForSso } from "../parts/waiting-for-sso.tsx";
import { forbiddenError } from "../sign-in-errors.ts";
import { EmailCodePanel, EmailPanel } from "./email-panels.tsx";
import { type FlowVariant, flowVariants } from "./flow-variants.ts";
import { ForgotPasswordPanel, ResetLinkSentPanel } from "./forgot-password-panels.tsx";
import { DevicePanel, LogInPasswordPanel, OneTimeCodePanel } from "./log-in-panels.tsx";
import { SignUpPasswordPanel } from "./sign-up-password-panel.tsx";
import { type StartOptions, StartPanel } from "./start-panel.tsx";

export interface InFormFlowOptions extends StartOptions {
  flowVariant?: FlowVariant;
  /** "Back" on the first step. */
  onBackButtonClick?(): void;
  backButtonLabel?: string;
}

const useStyles = defineStyles()({
  flow: { position: "relative", flex: 1, width: "100%", height: "100%", minHeight: 0 },
  layer: { padding: "30px 20px 20px" },
});

const emailStates = [
  "welcomeFlow.signUpEmail",
  "welcomeFlow.logInEmail",
  "welcomeFlow.checkingEmailError",
  "queryingWhetherUserEsso",
  "queryWhetherEmailAvailable",
  "sendEmailVerificationCode",
];
const codeStates = [
  "welcomeFlow.signUpEmailVerification",
  "queryWhetherEmailVerificationCodeIsValid",
  "resendEmailVerificationCode",
];
const signingUpStates = ["signingUp", "welcomeFlow.signingWithSso", "signedUp"];
const loggedInStates = ["loggedInWithEmail", "loggedInWithSso"];
const loggingInStates = ["loggingInWithEmail", "welcomeFlow.loggingWithSso", ...loggedInStates];
/** What has been sent here cannot be taken back. */
const statesWithoutBack = [
  ...signingUpStates,
  ...loggingInStates,
  "otpFlow.loginOtpRequest",
  "otpFlow.loginOtpSuccess",
];

/** `AuthorizationForm` as one question after the other. */
export function InFormWelcomeFlow(
  props: InFormFlowOptions & { isReLogin: boolean; isSignUpStartScreen: boolean },
) {
  const { flowVariant = "vaults", backButtonLabel = "Back", onBackButtonClick, isReLogin } = props;
  const { classes } = useStyles();
  const { actions } = useAuthFormContext();
  const machine = useSignInMachine({ isWelcomeFlow: true, isSignUpFlow: props.isSignUpStartScreen });
  const { state, send } = machine;
  const { isSignUpFlow, error, ssoProvider } = state.context;
  const is = (...names: string[]) => isIn(state, ...names);
  useLayoutEffect(() => send({ type: "START_WELCOME_FLOW" }), [send]);
  useFormHandOver({ isWaitingForSso: isWaitingForSso(state), hasLogInAnswered: is(...loggedInStates) }, send);

  const isAtStart = is("welcomeFlow.signUpStart", "welcomeFlow.logInStart");
  const isLoggingIn = is("welcomeFlow.logInPassword", ...loggingInStates);
  const isDeviceAsked = isLoggingIn && forbiddenError(error);
  const goBack = () => {
    if (isAtStart) return onBackButtonClick?.();
    if (isDeviceAsked) return send({ type: "CLEAR_ERROR" });
    actions.resetSsoData();
    send({ type: "BACK" });
  };

  const variant = flowVariants[flowVariant];
  const start = { ...props, ...machine, variant };
  const panels = [
    [is("welcomeFlow.signUpStart"), <StartPanel key="sign-up" {...start} isSignUp />],
    [is("welcomeFlow.logInStart"), <StartPanel key="log-in" {...start} isSignUp={false} />],
    [isWaitingForSso(state), <WaitingForSso key="waiting" way={ssoProvider} spinnerSize={40} />],
    [is(...emailStates), <EmailPanel key="email" {...machine} variant={variant} isSignUp={isSignUpFlow} />],
    [is(...codeStates), <EmailCodePanel key="code" {...machine} />],
    [
      is("welcomeFlow.signUpPassword", ...signingUpStates),
      <SignUpPasswordPanel key="new-password" {...machine} />,
    ],
    [isLoggingIn && !isDeviceAsked, <LogInPasswordPanel key="password" {...machine} isReLogin={isReLogin} />],
    [isDeviceAsked, <DevicePanel key="device" {...machine} />],
    [is("otpFlow"), <OneTimeCodePanel key="one-time-code" {...machine} isReLogin={isReLogin} />],
    [
      is("welcomeFlow.forgotPassword", "resettingPassword"),
      <ForgotPasswordPanel key="forgot" {...machine} />,
    ],
    [is("welcomeFlow.resetPasswordSuccess"), <ResetLinkSentPanel key="sent" {...machine} />],
  ] as const;

  const hasBack = isAtStart ? onBackButtonClick !== undefined : !is(...statesWithoutBack);
  return (
    <div className={classes.flow}>
      {panels.map(([isShown, panel]) => (
        <StepLayer key={panel.key} in={isShown} className={classes.layer}>
          {panel}
        </StepLayer>
      ))}
      {hasBack && <FormBackButton label={backButtonLabel} onClick={goBack} />}
    </div>
  );
}
