/*
 * Turns the results of update checks into message boxes. The methods that take an asker return
 * silently for a background check, while the notice of a withdrawn update is always shown. All
 * boxes pass through one method, which turns a failure to show them into an empty answer. Only the
 * box for a finished download leads to an action, a restart or the changelog; the others just
 * inform.
 */
import type { MessageBox, ShowMessageBox } from "#native/desktop-shell/message-box.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { failureOf } from "#shared/failure.ts";

interface UpdateDialogsDependencies {
  showMessageBox: ShowMessageBox;
  onRestartAndUpdate(): void;
  openChangelog(): void;
}

interface Asker {
  /** Whether the user is waiting for the result; a background check shows nothing. */
  isInteractive: boolean;
}

/** Tells the user the result of an update check. */
export class UpdateDialogsNotifier {
  readonly #deps: UpdateDialogsDependencies;

  constructor(deps: UpdateDialogsDependencies) {
    this.#deps = deps;
  }

  async notifyUpdateAvailable(
    update: { version: string; isSameVersionAsDownloaded: boolean } & Asker,
  ): Promise<void> {
    const { version, isSameVersionAsDownloaded, isInteractive } = update;
    if (!isInteractive) return;
    // The download has already begun by itself, so there is nothing to decide and one button is
    // enough.
    if (!isSameVersionAsDownloaded) {
      await this.#tell({
        title: "New update is available",
        message: "Downloading the latest update",
        detail: `Version ${version} is downloading. You can update once it's ready.`,
      });
      return;
    }
    // The optional button comes last, so the first two keep the indexes 0 and 1 on every platform.
    // The cancel answer 2 is "Later" where that button exists and matches neither action below.
    const later = getEnvironment().platform === "win" ? [] : ["Later"];
    const answer = await this.#show({
      type: "info",
      title: "Update available",
      message: "Update available",
      detail: `Version ${version} is ready to be installed.`,
      buttons: ["Restart to update", "Read changelog", ...later],
      defaultId: 0,
      cancelId: 2,
    });
    // A box that could not be shown answers undefined, so neither action follows.
    if (answer === 0) this.#deps.onRestartAndUpdate();
    if (answer === 1) this.#deps.openChangelog();
  }

  async notifyUpdateNotAvailable({ isInteractive }: Asker): Promise<void> {
    if (!isInteractive) return;
    await this.#tell({
      title: "No Update Available",
      message: "No update available.",
      detail: `You are already using the latest version ${getEnvironment().appVersion}.`,
    });
  }

  async notifyUpdateError({ error, isInteractive }: { error: unknown } & Asker): Promise<void> {
    if (!isInteractive) return;
    // ENOSPC is the system's code for a full disk, which the user can remedy, so it gets its own
    // advice. Other failures show their own message as the detail.
    const { code, message } = failureOf(error);
    await this.#warn(
      code === "ENOSPC"
        ? {
            title: "Insufficient Disk Space",
            message: "Not enough disk space to download the update.",
            detail: "Please free up some disk space and try again",
          }
        : {
            title: "Update Error",
            message: "There was an error checking for updates.",
            detail: message,
          },
    );
  }

  async notifyUpdateCheckSkipped(
    skip: { reason: "download-in-progress" | "configuration-error" } & Asker,
  ): Promise<void> {
    if (!skip.isInteractive) return;
    if (skip.reason === "download-in-progress") {
      await this.#tell({
        title: "Update is downloading",
        message: "Update is downloading",
        detail: "You can update from the tab bar once the download is complete.",
      });
    } else {
      await this.#warn({
        title: "Configuration Error",
        message: "Unable to check for updates.",
        detail: "There was a problem configuring the update service.",
      });
    }
  }

  /**
   * It takes no asker, because it answers a restart that was asked for, even if the release was
   * found in the background.
   */
  async notifyUpdateRevoked(): Promise<void> {
    await this.#tell({
      title: "Update Revoked",
      message: "Update is no longer available.",
      detail: "Please try again later.",
    });
  }

  #tell(text: Pick<MessageBox, "title" | "message" | "detail">) {
    return this.#show({ type: "info", buttons: ["OK"], ...text });
  }

  #warn(text: Pick<MessageBox, "title" | "message" | "detail">) {
    return this.#show({ type: "warning", buttons: ["OK"], ...text });
  }

  /**
   * The update manager does not wait for the notices, so a rejection that got past this point
   * would be an unhandled one.
   */
  async #show(box: MessageBox): Promise<number | undefined> {
    // The update continues even if its notice cannot be shown.
    return this.#deps.showMessageBox(box).catch(() => undefined);
  }
}
