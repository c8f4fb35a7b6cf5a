import { useSyncExternalStore } from "react";
import type { FolderBrowser } from "./folder-browser.ts";

const neverChanges = () => () => {};

/** Whether a panel is on its way to another folder, so that nothing should be copied to the one that it shows. */
export function useIsLoading(browser: FolderBrowser | null): boolean {
  return useSyncExternalStore(
    browser?.state.subscribe ?? neverChanges,
    () => browser?.state.get().isLoading ?? false,
  );
}
