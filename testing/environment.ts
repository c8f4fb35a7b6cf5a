import { homedir } from "node:os";
import type { TestContext } from "node:test";
import {
  type CollectedEnvironment,
  getEnvironment,
  provideEnvironment,
} from "#shared/environment/environment.ts";
import { collectInfoAboutEnvironment } from "#shared/node/collect-environment.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** Gives the test's process the facts about this machine, with a user-data folder of its own. */
export function useTestEnvironment(
  test: Pick<TestContext, "after">,
  changes: Partial<CollectedEnvironment> = {},
) {
  const collected = collectInfoAboutEnvironment({
    isReady: true,
    appPath: new URL("..", import.meta.url).pathname.slice(0, -1),
    userDataPath: temporaryFolder(test),
    downloadsPath: homedir(),
    version: "0.0.0",
    locale: "en-US",
    isPackaged: false,
  });
  provideEnvironment(() => ({ ...collected, ...changes }) as CollectedEnvironment);
  return getEnvironment();
}
