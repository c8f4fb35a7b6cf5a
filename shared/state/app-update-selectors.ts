/*
 * Derives what the interface needs to know about an update from the phase and versions in the
 * state. The narrower selectors for downloading and installing are combined into the one for
 * progress.
 */
import type { AppUpdatePhase } from "./app-update.ts";
import type { RootState } from "./root-reducer.ts";

/**
 * Every phase except "idle".
 */
const readyPhases = new Set<AppUpdatePhase>([
  "updateAvailable",
  "downloadProgress",
  "updateDownloaded",
  "checkingForUpdate",
  "verifyingUpdate",
  "restarting",
  "error",
]);

const appUpdatePhaseSelector = (state: RootState) => state.appUpdate.phase;
const rawUpdateDownloadProgressSelector = (state: RootState) => state.appUpdate.downloadProgress;
/**
 * A pending version wins over a downloaded one, and an empty text means that neither is known.
 */
export const updateVersionSelector = ({ appUpdate }: RootState) =>
  appUpdate.pendingVersion || appUpdate.downloadedVersion || "";
/**
 * The phase alone is not enough, since a check or an error can occur without a version.
 */
export const isUpdateReadySelector = (state: RootState) =>
  readyPhases.has(appUpdatePhaseSelector(state)) && updateVersionSelector(state) !== "";

export const isUpdateDownloadingSelector = (state: RootState) =>
  ["updateAvailable", "downloadProgress"].includes(appUpdatePhaseSelector(state));

export const isUpdateInstallingSelector = (state: RootState) =>
  ["verifyingUpdate", "restarting"].includes(appUpdatePhaseSelector(state));

/**
 * "updateDownloaded" does not count, as nothing is running then.
 */
export const isUpdateInProgressSelector = (state: RootState) =>
  isUpdateDownloadingSelector(state) ||
  isUpdateInstallingSelector(state) ||
  appUpdatePhaseSelector(state) === "checkingForUpdate";

/**
 * Outside the download phases a leftover percentage is hidden behind 0.
 */
export const updateDownloadProgressSelector = (state: RootState) =>
  isUpdateDownloadingSelector(state) ? rawUpdateDownloadProgressSelector(state) : 0;
