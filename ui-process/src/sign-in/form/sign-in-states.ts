/*
 * Turns a snapshot of the sign-in machine into yes-or-no answers for the screens: what is enabled,
 * what is in progress and which fields are shown. The functions are pure and rest on isIn, which
 * takes state names as plain strings, so a renamed state must be renamed here by hand.
 */
import type { SignInState } from "./sign-in-flow-machine.ts";

// What the screens ask of the sign-in machine. A child state is named as "parent.child".

export const isIn = (state: SignInState, ...names: string[]) =>
  names.some((name) => state.matches(name as never));

const isFilled = ({ context }: SignInState) => context.email !== "" && context.password !== "";

export const isWelcomeFlowSignUpEnabled = (state: SignInState, isPasswordValid: boolean) =>
  isFilled(state) && isPasswordValid;
/**
 * A parent name matches whichever child is active, so this holds in idle.logInWithEmail too.
 */
export const isSignUpEnabled = (state: SignInState, isPasswordValid: boolean) =>
  isIn(state, "idle") && isWelcomeFlowSignUpEnabled(state, isPasswordValid);
export const isSigningUp = (state: SignInState) => isIn(state, "signingUp");
/**
 * The address alone is enough, as LOG_IN first queries it and the password is asked for later.
 */
export const isLogInEnabled = (state: SignInState) => isIn(state, "idle") && state.context.email !== "";
export const isQueryingWhetherUserESSO = (state: SignInState) => isIn(state, "queryingWhetherUserEsso");
export const isCheckingUserEmail = (state: SignInState) =>
  isIn(state, "queryingWhetherUserEsso", "queryWhetherEmailAvailable");
export const isSendingEmailVerificationCode = (state: SignInState) =>
  isIn(state, "sendEmailVerificationCode", "resendEmailVerificationCode");
export const isCheckingEmailVerificationCode = (state: SignInState) =>
  isIn(state, "queryWhetherEmailVerificationCodeIsValid");
/**
 * Request and success are included so that the password field does not vanish after submission.
 */
export const isLogInWithEmail = (state: SignInState) =>
  isIn(state, "idle.logInWithEmail", "loggingInWithEmail", "loggedInWithEmail");
export const isLogInWithEmailEnabled = (state: SignInState) =>
  isIn(state, "idle.logInWithEmail") && isFilled(state);
/**
 * The finished states count as well, so progress shows until the form moves on.
 */
export const isLoggingInWithEmail = (state: SignInState) =>
  isIn(state, "loggingInWithEmail", "welcomeFlow.loggingWithSso", "loggedInWithEmail", "loggedInWithSso");
export const isSubmitting = (state: SignInState) =>
  isSigningUp(state) || isQueryingWhetherUserESSO(state) || isLoggingInWithEmail(state);
export const isWaitingForSso = (state: SignInState) =>
  isIn(state, "idle.signingInWithSso", "idle.signingInWithEsso");
export const shouldDisplayPasswordInput = (state: SignInState, isSignUp: boolean) =>
  (isSignUp && state.context.email !== "") || isLogInWithEmail(state);
