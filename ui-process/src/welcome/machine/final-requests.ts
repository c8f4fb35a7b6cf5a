import { setEmailPreferences } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import type { OnboardingData } from "./welcome-context.ts";

type FinalRequest = (runner: WorkflowRunner, data: OnboardingData) => Promise<unknown>;

/** What the last step sends, in this order. One that fails is tried again by the next "Next". */
export const finalRequests: FinalRequest[] = [
  (runner, { emailUpdates }) => dispatchRequest(runner, setEmailPreferences, emailUpdates),
];
