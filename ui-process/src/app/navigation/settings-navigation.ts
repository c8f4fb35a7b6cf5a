import type { RootState } from "#shared/state/root-reducer.ts";
import { settingsScreens } from "./screens.tsx";

export const ACCOUNT_PATH = "/account";

/** Tells which page a request for a path leads to. */
export const settingsNavigationSelector = (_state: RootState) => ({
  sanitizePath: (path: string | undefined): string =>
    settingsScreens.find((screen) => screen.path === path)?.path ?? ACCOUNT_PATH,
});
