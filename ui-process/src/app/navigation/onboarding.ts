import { race, take } from "typed-redux-saga";
import {
  changePassword,
  confirmEmail,
  emailSignUp,
  login,
  logout,
  ssoSignUp,
} from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { handleRequest, type Workflow } from "#shared/actions/requests.ts";
import { signUpAndCreateTeam } from "#shared/actions/team.ts";
import { markWelcomeFlowSeen } from "#shared/device-settings/welcome-flow.ts";
import { showOnboarding, showOnboardingInWindow } from "#shared/state/navigation.ts";
import { isUiProcess } from "#shared/window-ids.ts";
import { transitionScreenWrapper } from "../../base/dialogs/promised-dialogs.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { loadDialog } from "../dialogs/registry.ts";

/** Lets the running onboarding, if any, be ended from outside. */
export interface RunningOnboarding {
  controller?: AbortController;
}

type OnboardingRequest = ReturnType<typeof showOnboardingInWindow.request>;

/** Shows the welcome flow where it is asked for, until the user signs in or up in another window. */
export function* serveOnboarding(running: RunningOnboarding, request: OnboardingRequest): Workflow {
  const { targetWindowId, from } = request.payload;
  if (targetWindowId !== windowId()) return;
  // Use a new controller, because an aborted one would close every later flow at once.
  const controller = new AbortController();
  running.controller = controller;
  const show = () => onboardingFlow(from, controller.signal);
  try {
    yield* race({
      served: handleRequest(showOnboardingInWindow, show, request),
      aborted: take(shouldActionAbortSignUpFlow(windowId())),
    });
  } finally {
    controller.abort();
  }
}

async function onboardingFlow(from: string, signal: AbortSignal): Promise<unknown> {
  const FullScreenWelcomeFlow = await loadDialog("FullScreenWelcomeFlow");
  const result = await transitionScreenWrapper(FullScreenWelcomeFlow)({ from }, undefined, signal);
  markWelcomeFlowSeen();
  return result;
}

const accountRequests = [
  login,
  logout,
  changePassword,
  emailSignUp,
  ssoSignUp,
  signUpAndCreateTeam,
  confirmEmail,
  showOnboarding,
].map(({ request }) => request.type as string);

/** Whether an action shows that the user is using their account in another window. */
const shouldActionAbortSignUpFlow =
  (ownWindowId: number) =>
  ({ type, meta }: Action): boolean =>
    accountRequests.includes(type) &&
    meta?.windowId !== undefined &&
    isUiProcess(meta.windowId) &&
    meta.windowId !== ownWindowId;
