import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";

/** Answers of the flag service: not part of the experiment, and part of it with the feature off. */
export const CONTROL_TREATMENT = "control";
export const DISABLED_TREATMENT = "disabled";

interface ExperimentsState {
  treatments: Record<string, string>;
}

export const setTreatments = createAction<Record<string, string>>("SET_TREATMENTS");
export const startSignUpEmailVerificationExperiment = createAction(
  "START_SIGN_UP_EMAIL_VERIFICATION_EXPERIMENT",
);

export const experiments = createReducer<ExperimentsState>({ treatments: {} }, (builder) =>
  builder.addCase(setTreatments, (_, { payload }) => ({ treatments: payload })),
);
