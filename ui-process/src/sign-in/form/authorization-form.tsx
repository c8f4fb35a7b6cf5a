/*
 * Hosts every way of signing up or logging in and picks the screen to draw from the form's state.
 * `useAuthorizationForm` holds that state and its actions, and the context provider hands both to
 * the screens below, which change the state through the actions and so move the form to another
 * screen. A form that starts with a welcome type stays in the step-by-step flow; the others share
 * a framed box.
 */
import { defineStyles } from "../../kit/define-styles.ts";
import { type InFormFlowOptions, InFormWelcomeFlow } from "../in-form-flow/in-form-welcome-flow.tsx";
import { OTPToken } from "../one-time-code/otp-token.tsx";
import { Note, Step } from "../parts/step.tsx";
import { useOutsideServices } from "../use-outside-services.ts";
import { useReportOpened } from "../use-report.ts";
import { EmailForm } from "./email-form.tsx";
import { FormBackButton } from "./form-back-button.tsx";
import { ReLoginForm } from "./re-login-form.tsx";
import { SsoScreens } from "./sso-screens.tsx";
import {
  AuthFormContextProvider,
  type AuthorizationOptions,
  useAuthorizationForm,
} from "./use-authorization-form.ts";

/**
 * `position: "relative"` makes the box the reference for `FormBackButton`, which is placed
 * absolutely in its corner.
 */
const useStyles = defineStyles()({
  frame: { display: "flex", flexDirection: "column", alignItems: "center", gap: 10, width: "100%" },
  box: {
    position: "relative",
    width: 470,
    maxWidth: "100%",
    padding: "40px 30px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    "& header": { marginLeft: 0, marginRight: 0 },
  },
  tabbed: { width: 420, padding: 30 },
  bare: { background: "none" },
});

/**
 * The sign-up and log-in form that any screen can embed. With the type "signup-welcome" or "login-welcome" it is a
 * flow of single steps that fills its host, which must have a height.
 */
export function AuthorizationForm(props: AuthorizationOptions & InFormFlowOptions) {
  const { defaultAuthorizationType = "signup", isReLogin = false, initialEmail = "" } = props;
  const { classes, cx } = useStyles();
  const form = useAuthorizationForm(props);
  const { state, actions } = form;
  const { currentScreen: screen } = state;
  // The captcha note needs both this and the type "signup": without a captcha mediator among the
  // outside services nothing is claimed.
  const hasCaptcha = Boolean(useOutsideServices()?.captchaMediator);
  // A hook can't be called conditionally, so the welcome flow passes undefined in place of an
  // event name.
  useReportOpened(state.isWelcomeFlow ? undefined : "logInScreenOpened", {
    loginType: isReLogin ? "token expired" : "login",
  });

  // Goes by the type the form was opened with, not the current one, so the box stays without a
  // background when the user moves on from the re-login screen, for example to "sso".
  const isOnHostsCard = defaultAuthorizationType === "re-login";
  // Both welcome types lead into the same flow; this tells it where to begin. "signup-welcome"
  // gives true and "login-welcome" false.
  const isSignUpStartScreen = defaultAuthorizationType === "signup-welcome";
  return (
    <AuthFormContextProvider value={form}>
      {screen === "welcome-flow" ? (
        <InFormWelcomeFlow {...props} {...{ isReLogin, isSignUpStartScreen }} />
      ) : (
        <div className={classes.frame}>
          <div className={cx(classes.box, state.showTabs && classes.tabbed, isOnHostsCard && classes.bare)}>
            {screen === "default" && <EmailForm isReLogin={isReLogin} />}
            {screen === "re-login" && <ReLoginForm email={initialEmail} />}
            {screen === "sso" && <SsoScreens />}
            {screen === "otp-token" && (
              <>
                <Step title="Enter verification code" />
                <OTPToken submitCallback={actions.submitOTPToken} />
              </>
            )}
            {(screen === "sso" || screen === "otp-token") && (
              <FormBackButton onClick={actions.resetSsoData} />
            )}
          </div>
          {state.showRecaptchaPolicy && hasCaptcha && <Note small>Sign-ups are protected by a captcha.</Note>}
        </div>
      )}
    </AuthFormContextProvider>
  );
}
