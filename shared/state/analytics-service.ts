import { createReducer } from "@reduxjs/toolkit";
import { isAnalyticsRequest } from "../actions/analytics.ts";
import { type Action, createAction } from "../actions/create-action.ts";

/** The background process has somebody to report product events to. */
export const analyticsServiceFound = createAction("ANALYTICS_SERVICE_FOUND");

export const hasAnalyticsService = createReducer(false, (builder) =>
  builder.addCase(analyticsServiceFound, () => true),
);

/** Whether the action is a product event that nobody would receive, and so needs not leave its process. */
export const isUnheardEvent = (action: Action, state: { hasAnalyticsService: boolean }): boolean =>
  !state.hasAnalyticsService && isAnalyticsRequest(action);
