import type { EventEmitter } from "node:events";

export interface UpdateInfo {
  version: string;
  /** By cohort of accounts: the percentage of its installations that may have the update. */
  rollout?: Record<string, number>;
  stagingPercentage?: number;
}

export interface UpdateClientEvents {
  "update-available": [info: UpdateInfo];
  "update-not-available": [];
  "download-progress": [progress: { percent: number }];
  "update-downloaded": [info: UpdateInfo];
  error: [error: Error];
}

/** The platform's automatic updater: it fetches an update from a feed and installs it when the program restarts. */
export interface UpdateClient extends EventEmitter<UpdateClientEvents> {
  autoInstallOnAppQuit: boolean;
  disableDifferentialDownload: boolean;
  /** Whether this installation is among those that get the update first. */
  isStagingMatch(info: UpdateInfo): Promise<boolean>;
  /** Reads the configuration that the installer left next to the program. */
  readConfiguration?(): Promise<{ path?: string }>;
  setFeed(address: string): void;
  checkForUpdates(): Promise<{ downloadPromise?: Promise<unknown> } | null>;
  quitAndInstall(): void;
}
