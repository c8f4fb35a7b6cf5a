/*
 * Holds the state of the survey: the score, from which the step and its texts follow, and whether
 * the bubble is closing. Choosing a score only moves to the next step; nothing is recorded until
 * one of the three endings calls `finish`, which starts the slide and dispatches a single
 * interaction after it.
 */
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { type SurveyInteraction, userInteractedWithSurvey } from "#shared/state/customer-experience.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { usernameSelector } from "#shared/state/user.ts";
import { redirectToReview } from "../../base/desktop/external-links.ts";

export const SLIDE_MS = 500;

const texts = {
  rate: { title: "👋 Hi there! Quick question:", body: "How do you feel about using Vellmar lately?" },
  review: {
    title: "Thank you for the feedback",
    body: "We are glad to hear that you enjoy using Vellmar! Would you leave us a review?",
  },
  feedback: {
    title: "📢 Leave your feedback",
    body: "Thanks! Would you like to leave your feedback and let us know how we can improve?",
  },
};

/**
 * No score means that the question is still open; 4 and 5 lead to the review, 1 to 3 to the
 * feedback.
 */
const stepOf = (score: number | undefined) =>
  score === undefined ? "rate" : score >= 4 ? "review" : "feedback";

export function useBubbleSurvey() {
  const dispatch = useDispatch();
  const appVersion = useSelector((state: RootState) => state.app.version);
  const username = useSelector(usernameSelector);
  const [score, setScore] = useState<number>();
  const [isClosing, setClosing] = useState(false);
  const activeStep = stepOf(score);

  /** The answer takes the bubble away, so it is recorded once the bubble has slid out. */
  const finish = (answer: Pick<SurveyInteraction, "action" | "comment" | "email">) => {
    setClosing(true);
    // A survey dismissed before rating carries no `score` key at all.
    const interaction = { ...answer, ...(score && { score }), interactedAt: new Date(), appVersion };
    setTimeout(() => dispatch(userInteractedWithSurvey(interaction)), SLIDE_MS);
  };
  return {
    activeStep,
    isClosing,
    ...texts[activeStep],
    onSelectScore: setScore,
    onLeaveReview() {
      redirectToReview();
      finish({ action: "reviewed" });
    },
    onLeaveFeedback: ({ comment, email }: { comment: string; email: string }) =>
      finish({ action: "left-feedback", comment, email: email || username }),
    // Closing after a score was picked still counts as an answer, so a 2 without feedback is
    // recorded as "rated".
    onDismiss: () => finish({ action: score ? "rated" : "dismissed" }),
  };
}
