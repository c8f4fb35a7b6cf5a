import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { finished } from "node:stream/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { type Bounds, BrowserPage } from "./browser-page.ts";
import { explainFailedStart, profileIsHeld } from "./browser-start-error.ts";
import { BrowserGoneError, DebuggingPipe } from "./debugging-pipe.ts";
import { findBrowser } from "./find-browser.ts";
import { prepareProfile } from "./prepare-profile.ts";

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
  /** The same as `openerId`, unless a frame within that page has opened the window. */
  openerFrameId?: string;
}

/** How a page's process ended: "clean-exit", "abnormal-exit", "killed", "crashed" and the like. */
export interface PageCrash {
  reason: string;
  exitCode: number;
}

/** The reasons for which the browser uses different names. */
const reasons: Record<string, string> = { normal: "clean-exit", abnormal: "abnormal-exit" };

const CLOSE_PATIENCE_MS = 3000;
/** On a busy machine a page may well take a second. */
const OPENER_PATIENCE_MS = 3000;
const LAST_WORDS_LENGTH = 1000;
const START_OUTPUT_PATIENCE_MS = 1000;
/** The browser of a program that was killed holds the profile until it notices, which takes about a second. */
const START_TRIES = 20;
const START_PAUSE_MS = 250;

/** The browser honours only the last of several such lists. */
const features = [
  // Else the pages' key would go to whoever listens on another port of this machine.
  "EnablePortBoundCookies",
  // A process for the network alone delays the first window by 80 ms. On other systems it is sandboxed, so it stays.
  ...(process.platform === "linux" ? ["NetworkServiceInProcess2"] : []),
];

const hasGraphicsCard = process.platform !== "linux" || ["/dev/dri", "/dev/dxg"].some(existsSync);

const flags = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-quic",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-extensions",
  `--enable-features=${features}`,
  // The process that drives a graphics card takes its time and memory also where there is none.
  ...(hasGraphicsCard ? [] : ["--disable-gpu", "--in-process-gpu"]),
  // Else the browser starts a spare process for the next page beside the first window's, which delays it by 40 ms.
  "--disable-features=SpareRendererForSitePerProcess",
  // The browser stores no secrets for us, and would otherwise ask the user to unlock their keyring.
  "--password-store=basic",
  // After a crash it would offer to restore windows that we open ourselves.
  "--hide-crash-restore-bubble",
  // The window's frame is dark in every theme, so it must not flash white before the first page is drawn. Pages then
  // take the system for dark, which on macOS and Windows only they can tell.
  ...(process.platform === "linux" ? ["--force-dark-mode"] : []),
  // Terminals and transfers must keep running in windows that are not visible.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
];

/**
 * The browser whose pages are the program's windows. It uses its own profile and is controlled over a pipe, so that
 * no other program can take it over.
 */
export class Browser extends EventEmitter<{
  pageClosed: [targetId: string];
  pageCrashed: [targetId: string, crash: PageCrash];
  /** A page has opened a window that we did not request. */
  strangeWindow: [targetId: string];
  /** A frame within one of our pages has opened this address in such a window. */
  frameLinkOpened: [url: string];
  /** A website wants to go to this address, which the browser may be unable to open. Our own pages do not report this. */
  navigationRequested: [targetId: string, url: string];
}> {
  /** The window with which it started. */
  readonly firstPage: Promise<BrowserPage>;
  /** Resolves, with its last lines of output, only if the browser exits unexpectedly while it shows windows. */
  readonly died: Promise<string>;
  readonly #dying = Promise.withResolvers<string>();
  /** Resolves with the first answer of the browser, which may have to be started more than once. */
  readonly #started = Promise.withResolvers<void>();
  #hasStarted = false;
  #pipe!: DebuggingPipe;
  #process!: ChildProcess;
  #profileFolder: string;
  #isClosing = false;
  #lastWords = "";
  /** Until the first window stands: all that the browser has written, which tells why it cannot start. */
  #startOutput: string | undefined = "";
  #pages = new Map<string, BrowserPage>();
  /** The pages that we control, with the addresses they are to show, by target. Some are still empty. */
  #joined = new Map<string, { address: string; page: Promise<BrowserPage> }>();
  /** Targets whose pages are ours, or are about to be. */
  #adopted = new Set<string>();
  /** Requested windows that have not appeared yet, by address. */
  #awaited = new Map<string, PromiseWithResolvers<BrowserPage>>();

  /** Starts the browser with its first window. `hasDebuggingPort` lets a test click through the windows. */
  constructor(options: {
    profileFolder: string;
    address: string;
    bounds: Bounds;
    hasDebuggingPort: boolean;
  }) {
    super();
    const { profileFolder, address, bounds, hasDebuggingPort } = options;
    this.#profileFolder = profileFolder;
    this.died = this.#dying.promise;
    this.firstPage = this.#awaitPage(address);
    this.firstPage.catch(() => {});
    this.#started.promise.catch(() => {});
    const args = [
      ...flags,
      ...(hasDebuggingPort ? ["--remote-debugging-port=0", "--allow-loopback-in-peer-connection"] : []),
      `--window-size=${bounds.width},${bounds.height}`,
      ...(bounds.x === undefined ? [] : [`--window-position=${bounds.x},${bounds.y}`]),
      `--app=${address}`,
    ];
    this.#start(args, new URL(address).origin, START_TRIES);
  }

  #start(args: string[], origin: string, triesLeft: number): void {
    prepareProfile(this.#profileFolder, origin);
    this.#process = this.#run(args);
    const [, , messages, output, input] = this.#process.stdio;
    const hear = (text: unknown) => {
      this.#lastWords = `${this.#lastWords}${text}`.slice(-LAST_WORDS_LENGTH);
      if (this.#startOutput !== undefined) this.#startOutput += text;
    };
    messages!.on("data", hear);
    this.#process.on("error", (error) => {
      hear(error.message);
      this.#end();
    });
    this.#process.on("exit", async (exitCode) => {
      const hasLeftWindowToAnother = exitCode === 0 && !this.#hasStarted && !this.#isClosing;
      if (hasLeftWindowToAnother) {
        if (triesLeft === 1) return this.#end(profileIsHeld());
        await sleep(START_PAUSE_MS);
        return this.#isClosing ? this.#end() : this.#start(args, origin, triesLeft - 1);
      }
      // Why it could not start may still be in the pipe, which its helper processes can hold open for long.
      if (this.#startOutput !== undefined) {
        const signal = AbortSignal.timeout(START_OUTPUT_PATIENCE_MS);
        await finished(messages!, { signal }).catch(() => {});
      }
      this.#end();
    });
    this.#pipe = new DebuggingPipe(output as Writable, input as Readable);
    this.#pipe.on("Target.targetCreated", ({ targetInfo }: { targetInfo: TargetInfo }) =>
      this.#notice(targetInfo),
    );
    this.#pipe.on("Target.targetInfoChanged", ({ targetInfo }: { targetInfo: TargetInfo }) =>
      this.#notice(targetInfo),
    );
    this.#pipe.on("Target.targetDestroyed", ({ targetId }: { targetId: string }) => {
      const joined = this.#joined.get(targetId);
      if (joined && !this.#adopted.has(targetId)) {
        this.#awaited.get(joined.address)?.reject(new BrowserGoneError("The window was closed at once."));
        this.#awaited.delete(joined.address);
      }
      this.#adopted.delete(targetId);
      this.#joined.delete(targetId);
      if (this.#pages.delete(targetId)) this.emit("pageClosed", targetId);
    });
    this.#pipe.on(
      "Target.targetCrashed",
      ({ targetId, status, errorCode }: { targetId: string; status: string; errorCode: number }) =>
        this.emit("pageCrashed", targetId, { reason: reasons[status] ?? status, exitCode: errorCode }),
    );
    this.#pipe.on("Page.frameRequestedNavigation", ({ url }: { url: string }, sessionId) => {
      for (const page of this.#pages.values()) {
        if (page.sessionId === sessionId) this.emit("navigationRequested", page.targetId, url);
      }
    });
    // A page's main frame has the same id as its target.
    this.#pipe.on("Page.frameStoppedLoading", ({ frameId }: { frameId: string }) =>
      this.#checkLoading(frameId),
    );
    // Requests are only paused for `BrowserPage.keepAwayFrom`.
    this.#pipe.on("Fetch.requestPaused", ({ requestId }: { requestId: string }, sessionId) => {
      const refusal = { requestId, errorReason: "BlockedByClient" };
      this.#pipe.send("Fetch.failRequest", refusal, sessionId).catch(() => {});
    });
    const hasAnswered = () => {
      this.#hasStarted = true;
      this.#started.resolve();
    };
    this.#pipe.send("Target.setDiscoverTargets", { discover: true }).then(hasAnswered, () => {});
  }

  /** Whether it shows a window, or is about to. */
  get isInUse(): boolean {
    return this.#pages.size + this.#awaited.size > 0;
  }

  /** Opens a further window. */
  async openPage(address: string, { x, y, width, height }: Bounds): Promise<BrowserPage> {
    // Else the process that asks for this window could become the browser itself.
    await this.#started.promise;
    const opened = this.#awaitPage(address);
    // An external page must not learn our address, and windows opened from it would not get our cookie.
    const opener = [...this.#pages.values()].find(({ isForeign }) => !isForeign);
    let hasOpener = false;
    if (opener) {
      const place = x === undefined ? "" : `,left=${x},top=${y}`;
      const features = `popup,noopener,width=${width},height=${height}${place}`;
      const expression = `void open(${JSON.stringify(address)}, "_blank", ${JSON.stringify(features)})`;
      const isOpened = opener.evaluate(expression).then(() => true);
      // A hung page never answers.
      hasOpener = await Promise.race([isOpened, sleep(OPENER_PATIENCE_MS, false, { ref: false })]);
    }
    // The running browser takes over the request. The pipe ensures that the new process cannot outlive the program.
    if (!hasOpener) this.#run([`--app=${address}`]).on("error", () => {});
    const page = await opened;
    // The size and the place on the browser's own command line overrule those of every later window.
    await page.setBounds({ x, y, width, height });
    return page;
  }

  /** Sends a browser-wide command of the debugging protocol. */
  async send<Result = unknown>(method: string, params: object = {}): Promise<Result> {
    try {
      return await this.#pipe.send<Result>(method, params);
    } catch (error) {
      if (this.#hasStarted) throw error;
      await this.#started.promise;
      return this.#pipe.send<Result>(method, params);
    }
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    if (this.#process.exitCode !== null || this.#process.signalCode !== null) return;
    const ended = once(this.#process, "exit");
    this.#pipe.send("Browser.close").catch(() => {});
    const patience = setTimeout(() => this.#process.kill("SIGKILL"), CLOSE_PATIENCE_MS);
    await ended;
    clearTimeout(patience);
  }

  /** The window that shows the address, once the browser has made it. */
  #awaitPage(address: string): Promise<BrowserPage> {
    const awaited = Promise.withResolvers<BrowserPage>();
    this.#awaited.set(address, awaited);
    return awaited.promise;
  }

  #explainEnd(): Error {
    return this.#startOutput === undefined || this.#isClosing
      ? new BrowserGoneError("The browser has ended.")
      : explainFailedStart(this.#startOutput);
  }

  #end(error = this.#explainEnd()): void {
    this.#started.reject(error);
    for (const awaited of this.#awaited.values()) awaited.reject(error);
    if (this.isInUse && !this.#isClosing) this.#dying.resolve(this.#lastWords);
    this.#awaited.clear();
    for (const targetId of this.#pages.keys()) this.emit("pageClosed", targetId);
    this.#pages.clear();
  }

  #run(args: string[]): ChildProcess {
    // The sandbox refuses to run as root, and without the second switch a warning would cover the page.
    const isRoot = process.getuid?.() === 0;
    return spawn(
      findBrowser(),
      [
        "--remote-debugging-pipe",
        `--user-data-dir=${this.#profileFolder}`,
        ...(isRoot ? ["--no-sandbox", "--test-type"] : []),
        ...args,
      ],
      // In its own process group the browser misses a Ctrl+C in the terminal, so we can close it in order.
      { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"], detached: process.platform !== "win32" },
    );
  }

  #notice({ targetId, type, url, openerId, openerFrameId }: TargetInfo): void {
    if (type !== "page" || this.#adopted.has(targetId)) return;
    const awaited = this.#awaited.get(url);
    if (!awaited) {
      const isForeign = openerId && this.#pages.get(openerId)?.isForeign;
      if (!isForeign && (!url || url === "about:blank")) {
        if (isForeign === false && openerFrameId === openerId) this.#expectAddress(targetId);
        return;
      }
      this.emit("strangeWindow", targetId);
      if (isForeign !== false || !openerFrameId || openerFrameId === openerId) return;
      // The window is told of again and again until it has closed.
      this.#adopted.add(targetId);
      this.emit("frameLinkOpened", url);
      return;
    }
    void this.#adopt(targetId, url, awaited);
  }

  /**
   * Our own windows are announced before they have their address. They come in the order in which we requested them.
   */
  #expectAddress(targetId: string): void {
    if (this.#joined.has(targetId)) return;
    const taken = new Set(this.#joined.values().map(({ address }) => address));
    const address = this.#awaited.keys().find((awaited) => !taken.has(awaited));
    if (address) this.#join(targetId, address).catch(() => {});
  }

  #join(targetId: string, address: string): Promise<BrowserPage> {
    const joined = this.#joined.get(targetId);
    if (joined) {
      joined.address = address;
      return joined.page;
    }
    const attached = this.#pipe.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    const page = attached.then(({ sessionId }) => new BrowserPage(this.#pipe, targetId, sessionId));
    this.#joined.set(targetId, { address, page });
    page.then((page) => page.send("Page.enable")).catch(() => {});
    // The user may have stopped it already.
    this.#checkLoading(targetId);
    return page;
  }

  #checkLoading(targetId: string): void {
    const joined = this.#joined.get(targetId);
    joined?.page.then((page) => page.loadAgainIfStopped(joined.address)).catch(() => {});
  }

  async #adopt(targetId: string, url: string, awaited: PromiseWithResolvers<BrowserPage>): Promise<void> {
    this.#adopted.add(targetId);
    try {
      const page = await this.#join(targetId, url);
      if (!this.#adopted.has(targetId)) throw new BrowserGoneError("The window was closed at once.");
      this.#pages.set(targetId, page);
      this.#startOutput = undefined;
      awaited.resolve(page);
    } catch (error) {
      awaited.reject(error);
    } finally {
      this.#awaited.delete(url);
    }
  }
}
