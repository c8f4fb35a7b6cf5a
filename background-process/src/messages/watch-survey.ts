import { call, put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  criteriaWereUpdated,
  keyEventHasHappened,
  setCESVisibility,
  userInteractedWithSurvey,
} from "#shared/state/customer-experience.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { establishTerminalConnection } from "#shared/state/terminal-connection.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { mapSurveyInteractionToFeedback } from "./survey-answers.ts";

const KEY_EVENTS_BEFORE_SURVEY = 10;

/** Decides when the satisfaction survey shows, and sends its answer to the service. */
export function* watchSurvey(facade: ApiFacade): Workflow {
  yield* takeEvery(establishTerminalConnection, function* (): Workflow {
    yield* put(keyEventHasHappened());
  });
  yield* takeEvery([keyEventHasHappened, criteriaWereUpdated, userInteractedWithSurvey], updateVisibility);
  yield* takeEvery(userInteractedWithSurvey, function* ({ payload }): Workflow {
    const feedback = mapSurveyInteractionToFeedback(payload);
    if (!feedback || facade.isLoggedOut()) return;
    yield* call(() =>
      facade.api
        .sendFeedback(feedback)
        .catch(() => logger.info("The answer to the survey could not be sent")),
    );
  });
}

function* updateVisibility(): Workflow {
  const { criteria, interactionData, numberOfHappenedKeyEvents, isCESVisible } = yield* select(
    (state: RootState) => state.customerExperience,
  );
  // After an answer or the last reminder, the interaction has another name.
  const isUnanswered = !interactionData || interactionData.action === "dismissed";
  const isDue =
    criteria.allowedToShowDialog && isUnanswered && numberOfHappenedKeyEvents >= KEY_EVENTS_BEFORE_SURVEY;
  if (isDue !== isCESVisible) yield* put(setCESVisibility(isDue));
}
