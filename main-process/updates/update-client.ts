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

/** Fetches an update from a feed, and installs it only when it is asked to. */
export interface UpdateClient extends EventEmitter<UpdateClientEvents> {
  /** Whether this installation is among those that get the update first. */
  isStagingMatch(info: UpdateInfo): Promise<boolean>;
  /** Tells the installation's channel. */
  readConfiguration(): Promise<{ path?: string }>;
  setFeed(address: string): void;
  /** Starts the download of what it finds. A failure of that download is told by the "error" event. */
  checkForUpdates(): Promise<void>;
  quitAndInstall(): void;
}
