import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { showMailAgain } from "#shared/actions/account.ts";
import { serveRequests } from "#shared/actions/requests.ts";
import { CLOUD_SERVICE_MODULE } from "#shared/channels.ts";
import { environmentArgument } from "#shared/environment/environment.ts";
import { Link, type WrittenEvent } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { keepRunning } from "#shared/workflow-errors.ts";
import type { MainApplication } from "./application/main-application.ts";
import type { MainStore } from "./application/main-store.ts";
import { OwnCloudService } from "./cloud-service.ts";
import { processScript } from "./process-scripts.ts";
import type { ActionTarget } from "./relay/action-retranslator.ts";
import { type GetBootData, ReplicaFeed } from "./relay/replica-feed.ts";

/** How long the background process may take to save its data when the program quits. */
const STOP_PATIENCE_MS = 5000;
/** A process that exits sooner than this would only crash again. */
const RESTART_AFTER_MS = 1000;

export function startBackgroundProcess(app: MainApplication): void {
  const cloudService = new OwnCloudService(app);
  const getBootData: GetBootData = (link) => {
    link.provide(CLOUD_SERVICE_MODULE, cloudService);
    return app.getBootData(backgroundProcessId, link);
  };
  const background = new BackgroundProcess(app.store, getBootData, [
    environmentArgument(app.options.environment),
  ]);
  app.actionRetranslator.subscribe(background, backgroundProcessId);
  app.runner.run(
    keepRunning(function* serveMails() {
      yield* serveRequests(showMailAgain, (address) => cloudService.showMailAgain(address));
    }),
  );
  app.shell.beforeExit(() => background.stop());
}

/** Runs the process that owns the user's data, and restarts it if it exits unexpectedly. */
class BackgroundProcess implements ActionTarget {
  readonly #feed: ReplicaFeed;
  readonly #args: string[];
  #process: ChildProcess;
  #isStopping = false;

  constructor(store: MainStore, getBootData: GetBootData, args: string[]) {
    this.#feed = new ReplicaFeed(store, getBootData);
    this.#args = args;
    this.#process = this.#start();
  }

  sendAction(action: WrittenEvent): void {
    this.#feed.sendAction(action);
  }

  /** Gives the process time to save, then makes sure that it has exited. */
  async stop(): Promise<void> {
    this.#isStopping = true;
    const { exitCode, signalCode } = this.#process;
    // If the process has died, start it once more to save what has changed since.
    if (exitCode !== null || signalCode !== null) this.#process = this.#start();
    const ended = once(this.#process, "exit");
    void this.#feed.finish();
    const patience = setTimeout(() => this.#process.kill("SIGKILL"), STOP_PATIENCE_MS);
    await ended;
    clearTimeout(patience);
    logger.info("background process has been closed");
  }

  #start(): ChildProcess {
    logger.info("background process has started loading");
    const startedAt = performance.now();
    // In its own process group the child misses a Ctrl+C in the terminal, so we can let it save first.
    const script = processScript("background-process/src/start-background.ts");
    const child = fork(script, this.#args, { serialization: "advanced", detached: true });
    const link = new Link(processChannel(child));
    this.#feed.connect(link);
    // A hung process does not notice that its link has closed.
    void link.closed.then(() => setTimeout(() => child.kill("SIGKILL"), STOP_PATIENCE_MS).unref());
    child.on("error", (error) => logger.exception("background process has failed to load", error));
    child.on("exit", (code, signal) => {
      if (this.#isStopping) return;
      const message = `The background process has ended by itself: ${signal ?? code}`;
      logger.exception(message, new Error(message));
      const wait = Math.max(0, startedAt + RESTART_AFTER_MS - performance.now());
      setTimeout(() => {
        if (!this.#isStopping) this.#process = this.#start();
      }, wait);
    });
    return child;
  }
}
