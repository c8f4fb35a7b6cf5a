import type { DebuggingPipe } from "./debugging-pipe.ts";

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A window's size and position. Missing values are left to the browser and the window manager. */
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

/** One page of the browser, in a window of its own. */
export class BrowserPage {
  readonly targetId: string;
  /** Set once the page shows an external website. */
  isForeign = false;
  readonly #pipe: DebuggingPipe;
  readonly sessionId: string;

  constructor(pipe: DebuggingPipe, targetId: string, sessionId: string) {
    this.#pipe = pipe;
    this.targetId = targetId;
    this.sessionId = sessionId;
  }

  /** Sends a command of the browser's debugging protocol to the page. */
  send<Result = unknown>(method: string, params: object = {}): Promise<Result> {
    return this.#pipe.send<Result>(method, params, this.sessionId);
  }

  /** Evaluates an expression in the page, as part of a user gesture. */
  async evaluate(expression: string): Promise<void> {
    await this.send("Runtime.evaluate", { expression, userGesture: true });
  }

  /**
   * While a page is loading, the browser takes Escape as "Stop", which would leave the window empty for good. Call this
   * after joining the page, and whenever it stops loading.
   */
  async loadAgainIfStopped(address: string): Promise<void> {
    if (this.isForeign) return;
    const { result } = await this.send<{ result: { value?: string } }>("Runtime.evaluate", {
      expression: `(${findStoppedPage})()`,
    });
    if (result.value === undefined) return;
    const { targetInfo } = await this.#pipe.send<{ targetInfo: { url: string } }>("Target.getTargetInfo", {
      targetId: this.targetId,
    });
    // The first window already has its address while the page is still empty.
    const isOnItsWay = targetInfo.url !== result.value;
    if (!isOnItsWay) await this.send("Page.navigate", { url: address });
  }

  /** From now on each request of the page that names this host fails, on any port and after any redirect. */
  async keepAwayFrom(hostName: string): Promise<void> {
    await this.send("Fetch.enable", { patterns: [{ urlPattern: `*${hostName}*` }] });
  }

  async getPlace(): Promise<WindowPlace> {
    const { bounds } = await this.#getWindow();
    const { left: x, top: y, width, height, windowState } = bounds;
    return { bounds: { x, y, width, height }, state: windowState };
  }

  async setBounds({ x, y, ...size }: Partial<Area>): Promise<void> {
    await this.#change({ left: x, top: y, ...size });
  }

  async setState(windowState: WindowState): Promise<void> {
    const { state } = await this.getPlace();
    // From full screen or the task bar, the browser lets a window only go back to what it was. A maximised one must not
    // become normal in between, or it would be small when it comes back.
    const isLeftFirst = state === "minimized" || state === "fullscreen";
    if (isLeftFirst && windowState !== "normal") await this.#change({ windowState: "normal" });
    await this.#change({ windowState });
  }

  async bringToFront(): Promise<void> {
    await this.#pipe.send("Target.activateTarget", { targetId: this.targetId });
  }

  async close(): Promise<void> {
    await this.#pipe.send("Target.closeTarget", { targetId: this.targetId });
  }

  async #change(bounds: Partial<BrowserBounds>): Promise<void> {
    const { windowId } = await this.#getWindow();
    await this.#pipe.send("Browser.setWindowBounds", { windowId, bounds });
  }

  #getWindow(): Promise<{ windowId: number; bounds: BrowserBounds }> {
    return this.#pipe.send("Browser.getWindowForTarget", { targetId: this.targetId });
  }
}

/**
 * Runs in the page. Returns the address of a page that stopped loading before its `load` event, which is empty if the
 * window has shown nothing yet.
 */
function findStoppedPage(): string | undefined {
  const [visit] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  if (document.readyState !== "complete" || visit?.loadEventStart) return undefined;
  return location.host && location.href;
}
