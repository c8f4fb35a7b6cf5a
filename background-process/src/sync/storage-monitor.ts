import { statfs } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { logger } from "#shared/logger/logger.ts";

const THRESHOLDS_MB = [1000, 500, 300];
const INTERVAL_MS = 5 * 60 * 1000;
const MB = 1024 * 1024;

export interface StorageMonitorState {
  hasReportedFirstSnapshot: boolean;
  /** Each is reported once in a run of the program. */
  firedThresholdsMb: ReadonlySet<number>;
}

interface StorageSnapshot {
  freeMb: number;
  totalMb: number;
}

type Dispatch = (action: Action) => unknown;

async function estimateStorage(folder: string): Promise<StorageSnapshot> {
  const { bavail, blocks, bsize } = await statfs(folder);
  return { freeMb: Math.floor((bavail * bsize) / MB), totalMb: Math.floor((blocks * bsize) / MB) };
}

/** Checks the disk once. Thresholds that were already reported are not reported again. */
export async function watchStorageOnce(
  state: StorageMonitorState,
  estimate: () => Promise<StorageSnapshot | undefined>,
  dispatch: Dispatch,
): Promise<StorageMonitorState> {
  try {
    const snapshot = await estimate();
    if (!snapshot) return state;
    if (!state.hasReportedFirstSnapshot) dispatch(analytics("storageSnapshot", { ...snapshot }));
    logger.setStorageContext({ ...snapshot });
    const { freeMb } = snapshot;
    const fired = THRESHOLDS_MB.filter((mb) => freeMb < mb && !state.firedThresholdsMb.has(mb));
    const thresholdMb = fired.at(-1);
    if (thresholdMb !== undefined) {
      logger.info(`Storage: free disk space dropped below ${thresholdMb}MB`, { freeMb });
      dispatch(analytics("lowStorage", { thresholdMb, ...snapshot }));
    }
    return {
      hasReportedFirstSnapshot: true,
      firedThresholdsMb: new Set([...state.firedThresholdsMb, ...fired]),
    };
  } catch {
    return state;
  }
}

/** Lets crash reports tell how full the disk was. Runs as long as the process. */
export async function monitorStorage(folder: string, dispatch: Dispatch): Promise<never> {
  let state: StorageMonitorState = { hasReportedFirstSnapshot: false, firedThresholdsMb: new Set() };
  while (true) {
    state = await watchStorageOnce(state, () => estimateStorage(folder), dispatch);
    await delay(INTERVAL_MS, undefined, { ref: false });
  }
}
