/*
 * Decides what happens between an update check and the restart that installs the result. The
 * machine fetches nothing itself: it calls the given callbacks, and the outcome comes back as
 * `UPDATER_…` events. Two states call the same `check` on entry, so the current state decides what
 * an answer means: in one it may start a download, in the other it clears the way for a restart.
 * The context carries the updates and the asker from state to state. An event that the current
 * state does not list changes nothing.
 */
import { setup } from "xstate";
import type { UpdateInfo } from "./update-client.ts";

type CheckSession = "user-initiated" | "background";

export interface UpdateContext {
  /** Who asked for the current check. */
  checkSession: CheckSession;
  /**
   * Set when a download is announced and cleared when it completes or the update is withdrawn. A
   * failed download leaves it in place.
   */
  pendingUpdate?: UpdateInfo;
  /**
   * Survives later checks and their errors, so a finished download can still be installed after a
   * failed check.
   */
  downloadedUpdate?: UpdateInfo;
  downloadProgress?: number;
}

export type UpdateEvent =
  | { type: "CHECK_FOR_UPDATES"; data: { checkSession: CheckSession } }
  | { type: "RESTART_AND_UPDATE" }
  | { type: "UPDATER_UPDATE_NOT_AVAILABLE" }
  | { type: "UPDATER_UPDATE_AVAILABLE"; data: UpdateInfo }
  | { type: "UPDATER_DOWNLOAD_PROGRESS"; data: number }
  | { type: "UPDATER_UPDATE_DOWNLOADED"; data: UpdateInfo }
  | { type: "UPDATER_ERROR"; data: { error: unknown; source: "configuration" | "update" } };

/** The callbacks that the machine invokes with its current context. */
type UpdateActions = Record<
  | "check"
  | "onUpdateAvailable"
  | "onUpdateNotAvailable"
  | "onUpdateRevoked"
  | "onUpdateCheckSkipped"
  | "onUpdateError"
  | "onQuitAndInstall",
  (context: UpdateContext, event: UpdateEvent) => void
>;

/** The states of an update, from the check to the installation. */
export function createUpdateMachine(actions: UpdateActions) {
  type Arguments = { context: UpdateContext; event: UpdateEvent };
  // Actions in a list run in order, so a callback placed after an assignment sees the changed
  // context.
  const tell =
    (name: keyof UpdateActions) =>
    ({ context, event }: Arguments) =>
      actions[name](context, event);
  // Compares versions only. With 99.0.0 downloaded, an offer of 99.0.0 matches and one of 99.1.0
  // does not. With nothing downloaded the right side is undefined, which equals no version string.
  const isDownloaded = ({ context: { downloadedUpdate }, event }: Arguments) =>
    event.type === "UPDATER_UPDATE_AVAILABLE" && event.data.version === downloadedUpdate?.version;
  // Keeps a background check from replacing the session of a user who is already waiting for the
  // answer.
  const isUserInitiated = ({ event }: Arguments) =>
    event.type === "CHECK_FOR_UPDATES" && event.data.checkSession === "user-initiated";
  const hasDownloaded = ({ context }: Arguments) => context.downloadedUpdate !== undefined;

  const machine = setup({ types: { context: {} as UpdateContext, events: {} as UpdateEvent } });
  // The type test narrows the event union; the empty object leaves the context as it is.
  const rememberPending = machine.assign(({ event }) =>
    event.type === "UPDATER_UPDATE_AVAILABLE" ? { pendingUpdate: event.data } : {},
  );
  const rememberSession = machine.assign(({ event }) =>
    event.type === "CHECK_FOR_UPDATES" ? event.data : {},
  );
  const forgetUpdates = machine.assign({ pendingUpdate: undefined, downloadedUpdate: undefined });
  const tellUser = machine.assign({ checkSession: "user-initiated" });

  const check = { target: "checkingForUpdate", actions: rememberSession } as const;
  const fail = { target: "error", actions: tell("onUpdateError") } as const;
  // Forgets first, so `onUpdateRevoked` gets a context without any update.
  const revoke = { target: "idle", actions: [forgetUpdates, tell("onUpdateRevoked")] } as const;
  // An older `downloadedUpdate` stays in the context until the new download replaces it.
  const download = {
    target: "updateAvailable",
    actions: [rememberPending, tell("onUpdateAvailable")],
  } as const;
  // Shared by both download states, because the first progress event only moves from one to the
  // other. A check in this time is reported as skipped and leaves the session unchanged.
  const whileDownloading = {
    CHECK_FOR_UPDATES: { actions: tell("onUpdateCheckSkipped") },
    UPDATER_DOWNLOAD_PROGRESS: {
      target: "downloadProgress",
      actions: machine.assign({
        downloadProgress: ({ event }) => (event.type === "UPDATER_DOWNLOAD_PROGRESS" ? event.data : 0),
      }),
    },
    UPDATER_UPDATE_DOWNLOADED: {
      target: "updateDownloaded",
      actions: machine.assign({
        pendingUpdate: undefined,
        downloadedUpdate: ({ event }) =>
          event.type === "UPDATER_UPDATE_DOWNLOADED" ? event.data : undefined,
        downloadProgress: undefined,
      }),
    },
    UPDATER_ERROR: fail,
  } as const;

  // Where an event has a list of transitions, the first one whose guard holds is taken, so the
  // unguarded one must stay last. An error while verifying still leads to the restart: only a
  // clear "not available" withdraws a downloaded update.
  return machine.createMachine({
    initial: "idle",
    context: { checkSession: "background" },
    states: {
      idle: { on: { CHECK_FOR_UPDATES: check } },
      checkingForUpdate: {
        entry: tell("check"),
        on: {
          // A user who asks during a check gets the result of that same check.
          CHECK_FOR_UPDATES: { guard: isUserInitiated, actions: rememberSession },
          UPDATER_UPDATE_AVAILABLE: [
            { guard: isDownloaded, target: "updateDownloaded", actions: tell("onUpdateAvailable") },
            download,
          ],
          UPDATER_UPDATE_NOT_AVAILABLE: [
            { guard: hasDownloaded, ...revoke },
            { target: "idle", actions: [forgetUpdates, tell("onUpdateNotAvailable")] },
          ],
          UPDATER_ERROR: fail,
        },
      },
      updateAvailable: { on: whileDownloading },
      downloadProgress: { on: whileDownloading },
      updateDownloaded: { on: { CHECK_FOR_UPDATES: check, RESTART_AND_UPDATE: "verifyingUpdate" } },
      // The release may have been withdrawn since the download.
      verifyingUpdate: {
        entry: tell("check"),
        on: {
          UPDATER_UPDATE_AVAILABLE: [{ guard: isDownloaded, target: "restarting" }, download],
          UPDATER_UPDATE_NOT_AVAILABLE: revoke,
          UPDATER_ERROR: "restarting",
        },
      },
      restarting: {
        entry: tell("onQuitAndInstall"),
        // The user waits for the restart, so they are told why it does not come.
        on: { UPDATER_ERROR: { target: "error", actions: [forgetUpdates, tellUser, tell("onUpdateError")] } },
      },
      error: {
        on: {
          CHECK_FOR_UPDATES: check,
          // The button stays after a failed download, and then tries that again.
          RESTART_AND_UPDATE: [
            { guard: hasDownloaded, target: "verifyingUpdate" },
            { target: "checkingForUpdate", actions: tellUser },
          ],
        },
      },
    },
  });
}
