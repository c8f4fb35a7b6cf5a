import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { DebuggingPipe } from "./debugging-pipe.ts";
import { findBrowser } from "./find-browser.ts";

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where a window shall stand; what is missing is left to the browser and the window manager. */
export type Bounds = Pick<Area, "width" | "height"> & Partial<Area>;

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowPlace {
  bounds: Area;
  state: WindowState;
}

interface BrowserBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** How a page's process ended, in the browser's words. */
export interface PageCrash {
  reason: string;
  exitCode: number;
}

const CLOSE_PATIENCE_MS = 3000;

const flags = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-quic",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  // Terminals and transfers go on in windows that nobody looks at.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
];

/** One page of the browser in a window of its own. */
export interface BrowserPage {
  targetId: string;
  sessionId: string;
}

/**
 * The one browser whose pages are the program's windows. It runs on a profile of its own and is spoken to over
 * a pipe, so that no other program can take it over.
 */
export class Browser extends EventEmitter<{
  pageClosed: [targetId: string];
  pageCrashed: [targetId: string, crash: PageCrash];
  /** A page has opened a window that nobody here asked for. */
  strangeWindow: [targetId: string, address: string];
  exit: [];
}> {
  #pipe: DebuggingPipe;
  #process: ChildProcess;
  #profileFolder: string;
  #isClosing = false;
  #pages = new Map<string, BrowserPage>();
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
    this.#process = this.#run([
      ...flags,
      ...(hasDebuggingPort ? ["--remote-debugging-port=0"] : []),
      `--window-size=${bounds.width},${bounds.height}`,
      ...(bounds.x === undefined ? [] : [`--window-position=${bounds.x},${bounds.y}`]),
      `--app=${address}`,
    ]);
    this.#process.on("error", () => this.emit("exit"));
    this.#process.on("exit", () => this.emit("exit"));
    const [, , , output, input] = this.#process.stdio;
    this.#pipe = new DebuggingPipe(output as Writable, input as Readable);
    this.#pipe.on("Target.targetCreated", ({ targetInfo }: { targetInfo: TargetInfo }) =>
      this.#notice(targetInfo),
    );
    this.#pipe.on("Target.targetInfoChanged", ({ targetInfo }: { targetInfo: TargetInfo }) =>
      this.#notice(targetInfo),
    );
    this.#pipe.on("Target.targetDestroyed", ({ targetId }: { targetId: string }) => {
      if (this.#pages.delete(targetId)) this.emit("pageClosed", targetId);
    });
    this.#pipe.on(
      "Target.targetCrashed",
      ({ targetId, status, errorCode }: { targetId: string; status: string; errorCode: number }) =>
        this.emit("pageCrashed", targetId, { reason: status, exitCode: errorCode }),
    );
    this.#pipe.send("Target.setDiscoverTargets", { discover: true }).catch(() => {});
  }

  /** The window that shows the address, once the browser has made it. */
  page(address: string): Promise<BrowserPage> {
    const awaited = this.#awaited.get(address) ?? Promise.withResolvers<BrowserPage>();
    this.#awaited.set(address, awaited);
    return awaited.promise;
  }

  /** Opens a further window. At least one must be there to open it from. */
  async openPage(address: string, { x, y, width, height }: Bounds): Promise<BrowserPage> {
    const opened = this.page(address);
    const [opener] = this.#pages.values();
    const place = x === undefined ? "" : `,left=${x},top=${y}`;
    const features = `popup,noopener,width=${width},height=${height}${place}`;
    const expression = `void open(${JSON.stringify(address)}, "_blank", ${JSON.stringify(features)})`;
    await this.send(opener, "Runtime.evaluate", { expression, userGesture: true });
    const page = await opened;
    // The size on the browser's own command line overrules that of every later window.
    await this.setBounds(page, { width, height });
    return page;
  }

  get hasPages(): boolean {
    return this.#pages.size > 0;
  }

  async getPlace({ targetId }: BrowserPage): Promise<WindowPlace> {
    const { bounds } = await this.#pipe.send<{ bounds: BrowserBounds }>("Browser.getWindowForTarget", {
      targetId,
    });
    const { left: x, top: y, width, height, windowState } = bounds;
    return { bounds: { x, y, width, height }, state: windowState };
  }

  async setBounds({ targetId }: BrowserPage, { x, y, ...size }: Partial<Area>): Promise<void> {
    await this.#change(targetId, { left: x, top: y, ...size });
  }

  async setState({ targetId }: BrowserPage, windowState: WindowState): Promise<void> {
    // The browser goes from one special state to another only by way of the normal one.
    if (windowState !== "normal") await this.#change(targetId, { windowState: "normal" });
    await this.#change(targetId, { windowState });
  }

  async #change(targetId: string, bounds: Partial<BrowserBounds>): Promise<void> {
    const { windowId } = await this.#pipe.send<{ windowId: number }>("Browser.getWindowForTarget", {
      targetId,
    });
    await this.#pipe.send("Browser.setWindowBounds", { windowId, bounds });
  }

  send<Result = unknown>(
    page: BrowserPage | undefined,
    method: string,
    params: object = {},
  ): Promise<Result> {
    return this.#pipe.send<Result>(method, params, page?.sessionId);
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

  get isClosing(): boolean {
    return this.#isClosing;
  }

  get processId(): number | undefined {
    return this.#process.pid;
  }

  #run(args: string[]): ChildProcess {
    // The sandbox refuses to run for root, and without the second switch a warning would cover the page.
    const isRoot = process.getuid?.() === 0;
    return spawn(
      findBrowser(),
      [
        "--remote-debugging-pipe",
        `--user-data-dir=${this.#profileFolder}`,
        ...(isRoot ? ["--no-sandbox", "--test-type"] : []),
        ...args,
      ],
      // In a group of its own, an interrupt from the terminal reaches only us, and we close it in order.
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: process.platform !== "win32" },
    );
  }

  #notice({ targetId, type, url }: TargetInfo): void {
    if (type !== "page" || this.#pages.has(targetId)) return;
    const awaited = this.#awaited.get(url);
    if (!awaited) {
      if (url && url !== "about:blank") this.emit("strangeWindow", targetId, url);
      return;
    }
    this.#awaited.delete(url);
    const page = { targetId, sessionId: "" };
    this.#pages.set(targetId, page);
    this.#pipe
      .send<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true })
      .then(({ sessionId }) => {
        page.sessionId = sessionId;
        awaited.resolve(page);
      }, awaited.reject);
  }
}
