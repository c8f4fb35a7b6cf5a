import { type Launch, launch } from "#native/desktop-shell/launch.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { takeUserDataPath } from "./user-data-path.ts";
import { primaryWindowOptions } from "./windows/primary-window-options.ts";
import { WindowStateKeeper } from "./windows/window-state-keeper.ts";

/** Starts the browser with the first primary window, unless a running instance has taken over the arguments. */
export function launchProgram(args: string[]): Promise<Launch | undefined> {
  const userDataPath = takeUserDataPath(args);
  return launch({
    userDataPath,
    args,
    firstWindow: primaryWindowOptions(new WindowStateKeeper(userDataPath).savedBounds),
    firstWindowId: settingsWindowId + 1,
    hasDebuggingPort: process.env.VELLMAR_DEBUGGING_PORT === "1",
  });
}
