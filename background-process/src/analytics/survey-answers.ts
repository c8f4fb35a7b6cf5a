import { assertExhaustiveSwitch } from "#shared/analytics/flags.ts";
import { toBackendTimeFormat } from "#shared/records/server-time.ts";
import type { SurveyInteraction } from "#shared/state/customer-experience.ts";

/** The analytics properties of an answer. The user's comment is included only where that is allowed. */
export function mapSurveyInteractionToAnalytics(interaction: SurveyInteraction, includeContact = false) {
  const { action, score: csat, email, comment } = interaction;
  switch (action) {
    case "rated":
      return { csat, cesurveyResult: "Dismissed" };
    case "reviewed":
      return { csat, cesurveyResult: "Review" };
    case "left-feedback":
      return {
        csat,
        cesurveyResult: "Feedback",
        ...(includeContact && { cesurveyEmail: email, cesurveyFeedback: comment }),
      };
    case "dismissed":
    case "dismissed-all-reminders":
    case "rated-in-legacy-app-version":
      return undefined;
    default:
      return assertExhaustiveSwitch(action);
  }
}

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
