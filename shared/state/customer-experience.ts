/*
 * Holds what decides about the satisfaction survey: its visibility, the last answer, the key
 * events since then, the dismissals in a row and the criteria. An answer counts only once criteria
 * that allow the dialog have come in through their own action. It then sets the event count back
 * and either lengthens or ends the run of dismissals. Logging out touches nothing but the stored
 * answer.
 */
import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";

/** How the user answered the satisfaction survey. */
export interface SurveyInteraction {
  action:
    | "rated"
    | "reviewed"
    | "left-feedback"
    | "dismissed"
    | "dismissed-all-reminders"
    | "rated-in-legacy-app-version";
  score?: number;
  comment?: string;
  email?: string;
  interactedAt: Date;
  appVersion: string;
}

interface SurveyCriteria {
  allowedToShowDialog: boolean;
  /** Dismissals after which the survey gives up. */
  numberOfReminders?: number;
}

interface CustomerExperienceState {
  isCESVisible: boolean;
  interactionData: SurveyInteraction | null;
  /** Key events since the last interaction. */
  numberOfHappenedKeyEvents: number;
  dismissCount: number;
  criteria: SurveyCriteria;
}

const initialState: CustomerExperienceState = {
  isCESVisible: false,
  interactionData: null,
  numberOfHappenedKeyEvents: 0,
  dismissCount: 0,
  criteria: { allowedToShowDialog: false },
};

const slice = createSlice({
  name: "customerExperience",
  initialState,
  reducers: {
    setCESVisibility: (state, { payload }: PayloadAction<boolean>) => {
      state.isCESVisible = payload;
    },
    userInteractedWithSurvey: (state, { payload }: PayloadAction<SurveyInteraction>) => {
      // Criteria without a limit mean that the survey does not give up, as no count reaches
      // infinity.
      const { allowedToShowDialog, numberOfReminders = Number.POSITIVE_INFINITY } = state.criteria;
      if (!allowedToShowDialog) return;
      state.numberOfHappenedKeyEvents = 0;
      state.interactionData = payload;
      // Only dismissals in a row add up: any other answer starts again from 0.
      const dismissals = payload.action === "dismissed" ? state.dismissCount + 1 : 0;
      state.dismissCount = dismissals;
      // With a limit of 3, the third dismissal in a row is stored as "dismissed-all-reminders" and
      // the count returns to 0. The action is checked too because a limit of 0 would otherwise
      // turn a rating into a dismissal.
      if (dismissals >= numberOfReminders && payload.action === "dismissed") {
        const { interactedAt, appVersion } = payload;
        state.interactionData = { action: "dismissed-all-reminders", interactedAt, appVersion };
        state.dismissCount = 0;
      }
    },
    keyEventHasHappened: (state) => {
      state.numberOfHappenedKeyEvents += 1;
    },
    criteriaWereUpdated: (state, { payload }: PayloadAction<SurveyCriteria>) => {
      state.criteria = payload;
    },
  },
  extraReducers: (builder) =>
    // What the user wrote is personal. That they answered stays, so that the survey does not come again.
    builder.addCase(logout.success, (state) => {
      if (!state.interactionData) return;
      const { action, interactedAt, appVersion } = state.interactionData;
      state.interactionData = { action, interactedAt, appVersion };
    }),
});

export const { setCESVisibility, userInteractedWithSurvey, keyEventHasHappened, criteriaWereUpdated } =
  slice.actions;
export const customerExperience = slice.reducer;
