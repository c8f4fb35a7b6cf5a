/*
 * Connects the update client, a state machine and the dialogs. The client's events are sent to the
 * machine, the machine's actions call the client and the notifier, and each snapshot of the
 * machine is published to the store. A check may come from the start, the daily timer or the user,
 * and takes the same way through the machine. Failures come back as one kind of event, whose
 * source tells a bad configuration from a failed update. A manager starts once, and cannot start
 * again after it has stopped.
 */
import { type Actor, createActor } from "xstate";
import { getEnvironment } from "#shared/environment/environment.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { type AppUpdatePhase, updateAppUpdateState } from "#shared/state/app-update.ts";
import type { UpdateClient } from "./update-client.ts";
import type { UpdateDialogsNotifier } from "./update-dialogs-notifier.ts";
import { fileNameOf, getUpdateChannel, isTransientUpdateError } from "./update-feed.ts";
import { createUpdateMachine, type UpdateContext, type UpdateEvent } from "./update-machine.ts";
import type { UpdateRolloutGate } from "./update-rollout-gate.ts";

/**
 * One day, 86,400,000 ms. A Node timer holds at most 2,147,483,647 ms, and a longer delay would
 * fire after 1 ms.
 */
const AUTO_CHECK_INTERVAL_MS = 24 * 60 * 60 * 1000;
const component = "AppUpdateManager";

interface AppUpdateDependencies {
  client: UpdateClient;
  /** The base address under which each channel has its feed. */
  feedAddress: string;
  rolloutGate: UpdateRolloutGate;
  createNotifier(onRestartAndUpdate: () => void): UpdateDialogsNotifier;
}

/** Keeps the installed program up to date and publishes the progress in the application state. */
export class AppUpdateManager {
  readonly #deps: AppUpdateDependencies;
  readonly #notifier: UpdateDialogsNotifier;
  readonly #service: Actor<ReturnType<typeof createUpdateMachine>>;
  /**
   * Set between start and stop. Without it snapshots are dropped, and its presence keeps a second
   * start from adding the listeners twice.
   */
  #dispatch: ((action: ReturnType<typeof updateAppUpdateState>) => unknown) | undefined;
  #autoCheckInterval: NodeJS.Timeout | undefined;
  /**
   * Stays true for good, so a stop that comes before the start prevents the start.
   */
  #isStopped = false;
  #updatePath: string | undefined;

  constructor(deps: AppUpdateDependencies) {
    const { client } = deps;
    this.#deps = deps;
    // The machine does not exist yet at this point, so the notifier gets a function that looks for
    // it when the user answers.
    this.#notifier = deps.createNotifier(() => this.restartAndUpdate());
    const notifier = this.#notifier;
    this.#service = createActor(
      createUpdateMachine({
        check: () => void this.#check(),
        onUpdateAvailable: (context, event) => {
          if (event.type !== "UPDATER_UPDATE_AVAILABLE") return;
          const { version } = event.data;
          // With version 2 downloaded, a new offer of 2 leads to the question about restarting.
          // With nothing downloaded the comparison is with undefined, so the notice about a
          // download appears.
          const isSameVersionAsDownloaded = version === context.downloadedUpdate?.version;
          void notifier.notifyUpdateAvailable({ version, isSameVersionAsDownloaded, ...askerOf(context) });
        },
        onUpdateNotAvailable: (context) => void notifier.notifyUpdateNotAvailable(askerOf(context)),
        onUpdateRevoked: () => void notifier.notifyUpdateRevoked(),
        onUpdateCheckSkipped: (_, event) => {
          if (event.type !== "CHECK_FOR_UPDATES") return;
          // The asker is taken from the skipped request, not from the context, so a user who asks
          // during a background download still gets an answer.
          void notifier.notifyUpdateCheckSkipped({ reason: "download-in-progress", ...askerOf(event.data) });
        },
        onUpdateError: (context, event) => this.#handleError(context, event),
        onQuitAndInstall: () => client.quitAndInstall(),
      }),
    );
    this.#service.subscribe(({ value, context }) => {
      this.#dispatch?.(
        updateAppUpdateState({
          phase: value as AppUpdatePhase,
          pendingVersion: context.pendingUpdate?.version,
          downloadedVersion: context.downloadedUpdate?.version,
          downloadProgress: context.downloadProgress ?? 0,
        }),
      );
    });
  }

  start(store: { dispatch(action: ReturnType<typeof updateAppUpdateState>): unknown }): void {
    if (this.#isStopped || this.#dispatch) return;
    const { client, rolloutGate } = this.#deps;
    // Set before the machine starts, so that its first snapshot reaches the store. The function is
    // kept apart from its store, which Redux allows, but a store whose dispatch relies on `this`
    // would fail.
    this.#dispatch = store.dispatch;
    this.#service.start();
    // The gate must be in place before the first check, or that check would not respect the
    // cohort's share.
    rolloutGate.initialize(client);
    client.on("update-available", (data) => this.#send({ type: "UPDATER_UPDATE_AVAILABLE", data }));
    client.on("update-not-available", () => this.#send({ type: "UPDATER_UPDATE_NOT_AVAILABLE" }));
    client.on("download-progress", ({ percent }) =>
      this.#send({ type: "UPDATER_DOWNLOAD_PROGRESS", data: percent }),
    );
    client.on("update-downloaded", (data) => this.#send({ type: "UPDATER_UPDATE_DOWNLOADED", data }));
    // An emitter throws when "error" has no listener, so this one also keeps a failed download
    // from becoming an exception.
    client.on("error", (error) => this.#fail(error, "update"));
    this.checkForUpdates();
    // The timer is unreferenced, so it does not keep the process alive by itself.
    this.#autoCheckInterval = setInterval(() => this.checkForUpdates(), AUTO_CHECK_INTERVAL_MS).unref();
  }

  stop(): void {
    this.#isStopped = true;
    this.#dispatch = undefined;
    clearInterval(this.#autoCheckInterval);
    this.#deps.client.removeAllListeners();
    this.#service.stop();
  }

  checkForUpdates({ isInteractive = false } = {}): void {
    if (this.#isStopped) return;
    const checkSession = isInteractive ? "user-initiated" : "background";
    this.#send({ type: "CHECK_FOR_UPDATES", data: { checkSession } });
  }

  restartAndUpdate(): void {
    // This is a request, not yet an installation. The release is looked up again first: a
    // withdrawn one is dropped, and one whose download failed is fetched anew.
    this.#send({ type: "RESTART_AND_UPDATE" });
  }

  #send(event: UpdateEvent): void {
    this.#service.send(event);
  }

  #fail(error: unknown, source: "configuration" | "update"): void {
    this.#send({ type: "UPDATER_ERROR", data: { error, source } });
  }

  /**
   * Does not reject, since both steps turn their failures into events; the machine starts it
   * without waiting. The steps are caught apart because the source decides which dialog appears.
   */
  async #check(): Promise<void> {
    try {
      await this.#configureFeed();
    } catch (error) {
      this.#fail(error, "configuration");
      return;
    }
    await this.#deps.client.checkForUpdates().catch((error) => this.#fail(error, "update"));
  }

  async #configureFeed(): Promise<void> {
    const { client, feedAddress } = this.#deps;
    const { path } = await client.readConfiguration();
    if (!path) throw new Error("path is missing in update config");
    this.#updatePath = path;
    const { osArch, isUnderArm64Translation } = getEnvironment();
    // The path "mac-universal" on an arm64 processor gives the feed "mac-arm64" under the base
    // address. It is worked out anew for each check.
    client.setFeed(`${feedAddress}/${getUpdateChannel(path, osArch, isUnderArm64Translation)}`);
  }

  #handleError(context: UpdateContext, event: UpdateEvent): void {
    if (event.type !== "UPDATER_ERROR") return;
    const { error, source } = event.data;
    const asker = askerOf(context);
    if (source === "configuration") {
      this.#report("Cannot remap the update configuration.", error);
      void this.#notifier.notifyUpdateCheckSkipped({ reason: "configuration-error", ...asker });
    } else {
      this.#report("Failed during update.", error);
      void this.#notifier.notifyUpdateError({ error, ...asker });
    }
  }

  #report(message: string, error: unknown): void {
    const path = this.#updatePath;
    const text = `${message} ${path ? `updatePath: ${path}.` : "updatePath is missing."}`;
    // Only chosen fields go into the extra log entry. A path is cut to its file name, which keeps
    // the folders out of that entry, and a message is taken only if it is a network code.
    const { code, syscall, path: file, message: reason } = failureOf<NodeJS.ErrnoException>(error);
    const details = {
      ...(code && { code }),
      ...(syscall && { syscall }),
      ...(file && { filename: fileNameOf(file) }),
      ...(reason?.startsWith("net::") && { message: reason }),
    };
    if (Object.keys(details).length > 0) {
      logger.info("Additional error metadata", { ...details, component });
    }
    // A timeout such as net::ERR_TIMED_OUT is merely logged, while a full disk (ENOSPC) is
    // reported as an exception.
    if (isTransientUpdateError(error)) logger.info(text, { component });
    else logger.exception(text, error, { tags: { component } });
  }
}

const askerOf = ({ checkSession }: Pick<UpdateContext, "checkSession">) => ({
  isInteractive: checkSession === "user-initiated",
});
