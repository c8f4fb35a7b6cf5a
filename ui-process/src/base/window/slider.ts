import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";

/** Which panel is open at the right of each page of this window. */
type SliderState = Partial<Record<string, string>>;

export const openSlider = createLocalAction<{ page: string; route: string }>("OPEN_SLIDER");
/** The payload is the page whose panel closes. */
export const closeSlider = createLocalAction<string>("CLOSE_SLIDER");

export const slider = createReducer<SliderState>({}, (builder) =>
  builder
    .addCase(openSlider, (state, { payload: { page, route } }) => {
      state[page] = route;
    })
    .addCase(closeSlider, (state, { payload: page }) => {
      delete state[page];
    }),
);

export const sliderRouteSelector = (state: UiState, page: string): string | undefined => state.slider[page];
