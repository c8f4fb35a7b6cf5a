/*
 * Decides whether this installation updates itself, and if so builds the update manager from its
 * client, rollout gate and dialogs, and starts it once the user is known. The parts reach the rest
 * of the program through callbacks that read the store and the focused window at the time of use.
 */
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { endpoints } from "#shared/endpoints.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, isUserAuthorizedSelector } from "#shared/state/user.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openFixedPage } from "../windows/open-fixed-page.ts";

/** Keeps the program up to date, unless a store or the system's packages do that, or no feed is set. */
export async function maybeStartAppUpdateManager(app: MainApplication): Promise<void> {
  const { shell, store } = app;
  const { platform, installSource } = app.options.environment;
  if (platform === "linux" || installSource !== "Website" || !endpoints.updateFeed) return;

  // Loaded on demand, so an installation that has returned above does not load these modules here.
  const [{ AppUpdateManager }, { FeedUpdateClient }, { UpdateDialogsNotifier }, { UpdateRolloutGate }] =
    await Promise.all([
      import("./app-update-manager.ts"),
      import("./feed-update-client.ts"),
      import("./update-dialogs-notifier.ts"),
      import("./update-rollout-gate.ts"),
    ]);
  const manager = new AppUpdateManager({
    client: new FeedUpdateClient(() => void shell.requestQuit()),
    feedAddress: endpoints.updateFeed,
    rolloutGate: new UpdateRolloutGate(() => cohortOf(store.getState())),
    createNotifier: (onRestartAndUpdate) =>
      new UpdateDialogsNotifier({
        onRestartAndUpdate,
        openChangelog: () => void openFixedPage(app, "Changelog"),
        showMessageBox: (box) => showMessageBox(shell, box, { windowId: shell.focusedWindow?.id }),
      }),
  });
  // Registered before the wait below: if the program quits meanwhile, the manager is already
  // stopped and its start does nothing.
  shell.on("quit", () => manager.stop());
  // The cohort depends on the account.
  await app.isUserKnown;
  manager.start(store);
  app.updateManager = manager;
}

function cohortOf(state: RootState): string {
  // The team comes first, or a signed-in team member would count as "account". These names are
  // matched with the keys of a release's rollout.
  if (isTeamSelector(state)) return "team";
  return isUserAuthorizedSelector(state) ? "account" : "guest";
}
