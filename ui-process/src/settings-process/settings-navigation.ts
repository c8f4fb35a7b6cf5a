import type { RootState } from "#shared/state/root-reducer.ts";
import { ACCOUNT_PATH, findScreen, settingsScreens } from "./settings-screens.ts";

export const offeredScreensSelector = (state: RootState) =>
  settingsScreens.filter(({ isOffered }) => isOffered?.(state) ?? true);

/** The page that a request for a path leads to. */
export const sanitizePath = (state: RootState, path: string | undefined): string =>
  path && findScreen(offeredScreensSelector(state), path) ? path : ACCOUNT_PATH;
