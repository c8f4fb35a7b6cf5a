/*
 * Maps the screen name held by the welcome machine to a component and lays out all mapped screens
 * as layers, of which only the current one is switched in. The surrounding card gets its picture,
 * step dots and back button from the same machine. Going back touches two stores in turn: first
 * the sign-in form's data, then the machine. The completion handler is passed to each screen, and
 * the success screen calls it on submit.
 */
import type { ComponentType } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { useAuthFormContext } from "../../sign-in/form/use-authorization-form.ts";
import { useFormHandOver } from "../../sign-in/form/use-form-hand-over.ts";
import { StepLayer } from "../../sign-in/parts/step.tsx";
import { AlreadyHaveAccount, DontHaveAccount } from "../account-screens/account-questions.tsx";
import { EmailVerification } from "../account-screens/email-verification.tsx";
import * as logIn from "../account-screens/log-in-screens.tsx";
import { PasswordConfirmation, SignUpPassword } from "../account-screens/sign-up-password.tsx";
import { StartAuthorization, WaitingForProvider } from "../account-screens/start-authorization.tsx";
import { EmailUpdatesStep } from "../first-steps/email-updates.tsx";
import { GetPersonal } from "../first-steps/get-personal.tsx";
import { ImportFlowContainer } from "../first-steps/import-flow-container.tsx";
import { InviteMembers } from "../first-steps/invite-members.tsx";
import { OtherPlatforms } from "../first-steps/other-platforms.tsx";
import { Success } from "../first-steps/success.tsx";
import { VaultsStructureStep } from "../first-steps/vaults-structure.tsx";
import type { WelcomeFlowScreen } from "../machine/welcome-context.ts";
import { useWelcomeFlowSelector, useWelcomeFlowSend } from "../machine/welcome-flow-provider.tsx";
import * as selectors from "../machine/welcome-selectors.ts";
import { listSteps } from "../machine/welcome-setup.ts";
import { FullScreenWelcomeWrapper } from "./full-screen-welcome-wrapper.tsx";

interface AuthorizationFlowProps {
  /** The last screen's button was pressed. */
  onComplete(): void;
}

/**
 * The Record type makes the compiler demand an entry for each screen name but "intro". While the
 * machine is on "intro", no layer is switched in. The keys must equal the machine's names, as they
 * are compared with the current screen as strings.
 */
const screens: Record<Exclude<WelcomeFlowScreen, "intro">, ComponentType<AuthorizationFlowProps>> = {
  startAuthorization: StartAuthorization,
  waitingForSso: WaitingForProvider,
  dontHaveAccount: DontHaveAccount,
  alreadyHaveAccount: AlreadyHaveAccount,
  emailVerification: EmailVerification,
  signUp: SignUpPassword,
  passwordConfirmation: PasswordConfirmation,
  logIn: logIn.LogInScreen,
  ipConfirmation: logIn.IpConfirmation,
  otp: logIn.OtpScreen,
  forgotPassword: logIn.ForgotPasswordScreen,
  resetPasswordSuccess: logIn.ResetPasswordSuccess,
  getPersonal: GetPersonal,
  vaultsStructure: VaultsStructureStep,
  inviteMembers: InviteMembers,
  importFlow: ImportFlowContainer,
  otherPlatforms: OtherPlatforms,
  emailUpdates: EmailUpdatesStep,
  success: Success,
};

/**
 * The larger top padding leaves room for the back button and the dots, which lie over the layer;
 * it shrinks at the same window height at which they move up.
 */
const useStyles = defineStyles()({
  layer: { padding: "50px 20px 30px", "@media (max-height: 530px)": { padding: "35px 20px 10px" } },
});

/** Shows the screen that the welcome machine is on. */
export function AuthorizationFlow({ onComplete }: AuthorizationFlowProps) {
  const { classes } = useStyles();
  const { actions } = useAuthFormContext();
  const send = useWelcomeFlowSend();
  const screen = useWelcomeFlowSelector(({ context }) => context.screen);
  const isWaitingForSso = useWelcomeFlowSelector(selectors.isSsoSigningProcessSelector);
  const hasLogInAnswered = useWelcomeFlowSelector(selectors.isIn("loggedInWithEmail"));
  // Called here and not in a screen, so the hook keeps running while the layers change.
  useFormHandOver({ isWaitingForSso, hasLogInAnswered }, send);

  // From "otp" the form's own back action runs; from "signUp", which is not in the list, the
  // single sign-on data is reset instead. Both paths end with BACK.
  const goBack = () => {
    // These lead back to the password, which may still belong to a sign-on.
    const staysInLogIn = [
      "otp",
      "ipConfirmation",
      "forgotPassword",
      "resetPasswordSuccess",
      "passwordConfirmation",
    ];
    // A new screen that returns to the password has to join the list above, or going back from it
    // would drop the sign-on data.
    if (staysInLogIn.includes(screen)) actions.onBack();
    else actions.resetSsoData();
    // The form is updated before the machine moves, so the previous screen doesn't appear with the
    // form still in its old state.
    send({ type: "BACK" });
  };
  // The selectors in these props are hooks, so they have to run on each render and can't move
  // behind a condition. A missing step index counts as 0, the first step.
  return (
    <FullScreenWelcomeWrapper
      stepsIndex={useWelcomeFlowSelector(({ context }) => context.onboardingData.stepsIndex ?? 0)}
      totalSteps={useWelcomeFlowSelector(({ context }) => listSteps(context).length)}
      uiData={{
        image: useWelcomeFlowSelector(({ context }) => context.uiState.authorizationImage),
        showStepsIndex: useWelcomeFlowSelector(selectors.showStepsIndexSelector),
        showBackButton: useWelcomeFlowSelector(selectors.showBackButtonSelector),
      }}
      onBack={goBack}
    >
      {Object.entries(screens).map(([name, Screen]) => (
        <StepLayer key={name} in={name === screen} className={classes.layer}>
          <Screen onComplete={onComplete} />
        </StepLayer>
      ))}
    </FullScreenWelcomeWrapper>
  );
}
