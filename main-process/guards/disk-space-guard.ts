import { statfs } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { DesktopShell, QuitEvent } from "#native/desktop-shell/desktop-shell.ts";
import type { MessageBox, ShowMessageBox } from "#native/desktop-shell/message-box.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";

const CHECK_INTERVAL_MS = 10_000;
const WARNING_THRESHOLD_MB = 500;
const CRITICAL_THRESHOLD_MB = 200;
const PAUSE_BEFORE_CLOSING_NOTICE_MS = 300;
const REPORT_PATIENCE_MS = 2000;

class LaunchBlockedForDiskSpace extends SafeToLogError {
  override name = "LaunchBlockedForDiskSpace";
}

class ClosedForDiskSpace extends SafeToLogError {
  override name = "ClosedForDiskSpace";
}

class DiskSpaceMeasurementFailed extends SafeToLogError {
  override name = "DiskSpaceMeasurementFailed";
}

const lowSpaceNotice: MessageBox = {
  type: "warning",
  title: "Low disk space",
  message: "Your disk is almost full",
  detail: `Less than ${WARNING_THRESHOLD_MB} MB of free disk space is left. If it drops below ${CRITICAL_THRESHOLD_MB} MB, Vellmar will close automatically to protect your data.`,
  buttons: ["OK"],
};

const notEnoughSpaceNotice: MessageBox = {
  type: "warning",
  title: "Not enough disk space",
  message: "Not enough disk space for Vellmar",
  detail: `Vellmar needs at least ${CRITICAL_THRESHOLD_MB} MB of free disk space to work safely. Free up disk space and open Vellmar again.`,
  buttons: ["OK"],
};

interface DiskSpaceGuardDependencies {
  /** The folder whose disk must not run full. */
  userDataPath: string;
  shell: DesktopShell;
  showMessageBox: ShowMessageBox;
  /** Shows a window that the warning can appear over, and returns its id. */
  showWindow(): Promise<number | undefined>;
  /** Called before the windows are closed; no new one may open from then on. */
  onClosing(): void;
}

/** Warns the user when the disk with their data is filling up, and quits the program before data is damaged. */
export class DiskSpaceGuard {
  readonly #deps: DiskSpaceGuardDependencies;
  readonly #warning = new AbortController();
  #hasWarned = false;
  #hasReportedFailure = false;
  #isQuitting = false;

  constructor(deps: DiskSpaceGuardDependencies) {
    this.#deps = deps;
    deps.shell.on("beforeQuit", () => {
      this.#isQuitting = true;
    });
  }

  /** Quits instead of starting when there is too little space. Returns whether it did. */
  static async blockLaunchForCriticalDiskSpace(
    deps: Pick<DiskSpaceGuardDependencies, "userDataPath" | "shell" | "showMessageBox">,
  ): Promise<boolean> {
    const freeMb = await measureFreeMb(deps.userDataPath).catch(reportMeasurementFailure);
    if (freeMb === undefined || freeMb >= CRITICAL_THRESHOLD_MB) return false;
    logger.exception(
      "Not enough disk space to start the app",
      new LaunchBlockedForDiskSpace(`${freeMb} MiB free`),
      { level: "warning", extra: { freeMb } },
    );
    await logger.flush(REPORT_PATIENCE_MS);
    await showNotEnoughSpaceNotice(deps.showMessageBox);
    await deps.shell.exit(0);
    return true;
  }

  start(): void {
    void this.checkDiskSpace();
  }

  async checkDiskSpace(): Promise<void> {
    try {
      const freeMb = await this.tryMeasureFreeMb();
      if (freeMb !== undefined && freeMb < CRITICAL_THRESHOLD_MB) {
        await this.closeAppForCriticalDiskSpace(freeMb);
        return;
      }
      if (freeMb !== undefined && freeMb < WARNING_THRESHOLD_MB && !this.#hasWarned) {
        this.#hasWarned = true;
        void this.warnAboutLowDiskSpace();
      }
    } catch (error) {
      logger.exception("Disk space guard failed", error);
    }
    setTimeout(() => void this.checkDiskSpace(), CHECK_INTERVAL_MS).unref();
  }

  async tryMeasureFreeMb(): Promise<number | undefined> {
    try {
      return await measureFreeMb(this.#deps.userDataPath);
    } catch (error) {
      if (!this.#hasReportedFailure) reportMeasurementFailure(error);
      this.#hasReportedFailure = true;
      return undefined;
    }
  }

  async warnAboutLowDiskSpace(): Promise<void> {
    if (this.#isQuitting) return;
    const { signal } = this.#warning;
    try {
      const windowId = await this.#deps.showWindow();
      if (windowId === undefined || signal.aborted || this.#isQuitting) return;
      await this.#deps.showMessageBox(lowSpaceNotice, { windowId, signal });
    } catch (error) {
      if (!signal.aborted) logger.exception("Failed to show the low disk space warning", error);
    }
  }

  async closeAppForCriticalDiskSpace(freeMb: number): Promise<void> {
    const { shell, showMessageBox, onClosing } = this.#deps;
    this.#warning.abort();
    logger.exception("Closing the app for low disk space", new ClosedForDiskSpace(`${freeMb} MiB free`), {
      level: "warning",
      extra: { freeMb },
    });
    onClosing();

    // The notice should be the only thing left on screen, so the program keeps running until it is dismissed.
    const windowsClosed = Promise.withResolvers<void>();
    const hold = (event: QuitEvent) => {
      event.preventDefault();
      windowsClosed.resolve();
    };
    shell.on("willQuit", hold);
    void shell.quit();
    await windowsClosed.promise;
    await logger.flush(REPORT_PATIENCE_MS);
    await sleep(PAUSE_BEFORE_CLOSING_NOTICE_MS);
    await showNotEnoughSpaceNotice(showMessageBox);
    shell.off("willQuit", hold);
    await shell.quit();
  }
}

async function showNotEnoughSpaceNotice(showMessageBox: ShowMessageBox): Promise<void> {
  try {
    await showMessageBox(notEnoughSpaceNotice);
  } catch (error) {
    logger.exception("Failed to show the not enough disk space notice", error);
    await logger.flush(REPORT_PATIENCE_MS);
  }
}

/** The free space available to the user, in whole mebibytes. */
async function measureFreeMb(path: string): Promise<number> {
  const { bavail, frsize } = await statfs(path);
  return Math.floor((bavail * frsize) / 1024 / 1024);
}

function reportMeasurementFailure(error: unknown): undefined {
  const code = failureOf(error).code ?? "unknown";
  logger.exception(
    "Failed to measure free disk space",
    new DiskSpaceMeasurementFailed(`Free disk space query failed: ${code}`),
    { level: "warning" },
  );
}
