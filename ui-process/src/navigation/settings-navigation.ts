import type { RootState } from "#shared/state/root-reducer.ts";

export const ACCOUNT_PATH = "/account";

/** The pages that the settings window has. */
const paths = [ACCOUNT_PATH];

/** Tells which page a request for a path leads to. */
export const settingsNavigationSelector = (_state: RootState) => ({
  sanitizePath: (path: string | undefined): string =>
    path !== undefined && paths.includes(path) ? path : ACCOUNT_PATH,
});
