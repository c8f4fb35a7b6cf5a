import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { openWithSystem } from "#native/desktop-shell/opener.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { isAtLeast } from "#shared/environment/environment-info.ts";
import { fetchRelease, type Release } from "./feed-release.ts";
import { downloadInstaller, verifyInstaller } from "./installer-file.ts";
import type { UpdateClient, UpdateClientEvents, UpdateInfo } from "./update-client.ts";
import { nameNetworkFailure } from "./update-feed.ts";

/** Downloads the installer that a channel's feed names, and hands it to the system to open. */
export class FeedUpdateClient extends EventEmitter<UpdateClientEvents> implements UpdateClient {
  readonly #folder = join(getEnvironment().userDataPath, "updates");
  readonly #quit: () => void;
  #feed = "";
  #downloaded: Release | undefined;

  constructor(quit: () => void) {
    super();
    this.#quit = quit;
  }

  /** Each installation keeps its place in the queue, so a growing rollout never takes an update back. */
  async isStagingMatch({ stagingPercentage = 100 }: UpdateInfo): Promise<boolean> {
    const { hostName, userDataPath } = getEnvironment();
    const place = createHash("sha256").update(`${hostName}\n${userDataPath}`).digest().readUInt32BE();
    return (place / 2 ** 32) * 100 < stagingPercentage;
  }

  /** No installer leaves a configuration, so the platform decides. */
  async readConfiguration(): Promise<{ path: string }> {
    return { path: getEnvironment().platform === "mac" ? "mac-universal" : "win" };
  }

  setFeed(address: string): void {
    this.#feed = address;
  }

  async checkForUpdates(): Promise<void> {
    const release = await fetchRelease(this.#feed).catch((error) => {
      throw nameNetworkFailure(error);
    });
    const isOffered =
      !isAtLeast(getEnvironment().appVersion, release.version) && (await this.isStagingMatch(release));
    if (isOffered && release.version === this.#downloaded?.version) {
      this.emit("update-available", release);
      return;
    }
    // What lies there has been installed, withdrawn or overtaken.
    this.#downloaded = undefined;
    await rm(this.#folder, { recursive: true, force: true });
    if (isOffered) this.#reportFailure(this.#download(release));
    else this.emit("update-not-available");
  }

  quitAndInstall(): void {
    this.#reportFailure(this.#install());
  }

  async #download(release: Release): Promise<void> {
    this.emit("update-available", release);
    await downloadInstaller(release, this.#folder, (percent) => this.emit("download-progress", { percent }));
    this.#downloaded = release;
    this.emit("update-downloaded", release);
  }

  async #install(): Promise<void> {
    const release = this.#downloaded;
    this.#downloaded = undefined;
    if (!release) throw new Error("No update has been downloaded.");
    const path = join(this.#folder, release.fileName);
    // The file may have lain there for days.
    await verifyInstaller(path, release);
    await openWithSystem(path);
    this.#quit();
  }

  #reportFailure(work: Promise<void>): void {
    work.catch((error) => {
      // Nobody listens once the program quits, and an "error" event would then throw.
      if (this.listenerCount("error") > 0) this.emit("error", nameNetworkFailure(error));
    });
  }
}
