import { assertExhaustiveSwitch } from "#shared/analytics/flags.ts";
import { toBackendTimeFormat } from "#shared/records/server-time.ts";
import type { SurveyInteraction } from "#shared/state/customer-experience.ts";

/** The answer as the cloud service stores it, which treats every kind of answer as a rating. */
export function mapSurveyInteractionToFeedback({ action, score, comment, interactedAt }: SurveyInteraction) {
  const rating = { action: "rated", interacted_at: toBackendTimeFormat(interactedAt) };
  switch (action) {
    case "rated":
    case "reviewed":
      return { ...rating, score };
    case "left-feedback":
      return { ...rating, score, ...(comment && { comment }) };
    case "rated-in-legacy-app-version":
      return rating;
    case "dismissed":
    case "dismissed-all-reminders":
      return undefined;
    default:
      return assertExhaustiveSwitch(action);
  }
}
