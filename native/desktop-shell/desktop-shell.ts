import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { Browser, type PageCrash } from "./browser/browser.ts";
import type { Bounds, BrowserPage } from "./browser/browser-page.ts";
import { BrowserGoneError } from "./browser/debugging-pipe.ts";
import { browserFolder, type Launch, type WindowOptions, windowAddress } from "./launch.ts";
import { BLANK_PAGE, PageServer } from "./pages/page-server.ts";
import { ShellWindow } from "./shell-window.ts";

/** How long windows may take to close when the program ends. */
const CLOSE_PATIENCE_MS = 3000;

/** Passed to listeners of "will-quit", which may use it to prevent the exit. */
export class QuitEvent {
  isPrevented = false;

  preventDefault(): void {
    this.isPrevented = true;
  }
}

/**
 * The desktop services that the program needs: a single instance, windows, and an orderly exit. The windows are
 * pages of the installed browser.
 */
export class DesktopShell extends EventEmitter<{
  windowCreated: [window: ShellWindow];
  windowFocused: [id: number];
  windowBlurred: [id: number];
  colorSchemeChanged: [isDark: boolean];
  /** A page's process has exited unexpectedly. */
  pageGone: [window: ShellWindow, crash: PageCrash];
  /** The browser has exited unexpectedly, and all windows with it. */
  browserGone: [lastWords: string];
  /** A link in a frame of one of our pages asks for a new window, which it does not get. */
  frameLinkOpened: [url: string];
  beforeQuit: [];
  willQuit: [event: QuitEvent];
  quit: [];
}> {
  readonly pages: PageServer;
  /** Whether the system is set to dark; unknown until the first page has loaded. */
  isSystemDark: boolean | undefined;
  /** The window with which the program was launched. */
  readonly firstWindow: ShellWindow;
  readonly #launch: Launch;
  readonly #pagesFolder: () => Promise<string>;
  readonly #windows = new Map<number, ShellWindow>();
  readonly #windowsByTarget = new Map<string, ShellWindow>();
  readonly #finalTasks: (() => Promise<void>)[] = [];
  #browser: Browser;
  #nextWindowId: number;
  #focusedId: number | undefined;

  /** `pagesFolder` returns the folder of the built pages; it is called before each page is served. */
  constructor(launch: Launch, pagesFolder: () => Promise<string>) {
    super();
    const { options, server, browser } = launch;
    this.#launch = launch;
    this.#pagesFolder = pagesFolder;
    this.pages = new PageServer(server, pagesFolder);
    this.#browser = this.#take(browser);
    this.#nextWindowId = options.firstWindowId;
    this.firstWindow = this.#addWindow(this.#nextWindowId++, browser.firstPage);
    this.pages.onConnection("link", (id, channel) => {
      const window = this.#windows.get(Number(id));
      if (window) window.connect(channel);
      else channel.close();
    });
  }

  /** Reports the arguments of every later launch of the program, including launches before this call. */
  onSecondInstance(listener: (args: string[]) => void): void {
    this.#launch.lock.onSecondInstance(listener);
  }

  /** While quitting, no window opens, and a new launch waits until this instance has exited. */
  get isQuitting(): boolean {
    return !this.#launch.lock.takesArguments;
  }

  get windows(): ShellWindow[] {
    return [...this.#windows.values()];
  }

  get focusedWindow(): ShellWindow | undefined {
    return this.#focusedId === undefined ? undefined : this.#windows.get(this.#focusedId);
  }

  /** Returns at once, while the browser is still creating the window. Some windows have a fixed id. */
  openWindow(options: WindowOptions, id: number = this.#nextWindowId++): ShellWindow {
    const address = windowAddress(this.pages.origin, options, id);
    return this.#addWindow(id, this.#openPage(address, options.bounds));
  }

  #addWindow(id: number, opened: Promise<BrowserPage>): ShellWindow {
    const window = new ShellWindow(id, opened, this.#pagesFolder);
    this.#windows.set(id, window);
    opened.then(
      ({ targetId }) => this.#windowsByTarget.set(targetId, window),
      () => this.#forget(window),
    );
    window.on("focus", () => {
      this.#focusedId = id;
      this.emit("windowFocused", id);
    });
    window.on("blur", () => {
      if (this.#focusedId === id) this.#focusedId = undefined;
      this.emit("windowBlurred", id);
    });
    window.on("colorSchemeChanged", (isDark) => {
      if (isDark === this.isSystemDark) return;
      this.isSystemDark = isDark;
      this.emit("colorSchemeChanged", isDark);
    });
    this.emit("windowCreated", window);
    return window;
  }

  /** Shows an external website. It gets neither our cookie nor a link to us, and cannot open windows. */
  openWebsite(website: { url: string; title: string; isDark: boolean; bounds: Bounds }): ShellWindow {
    const { url, title, isDark, bounds } = website;
    const window = this.openWindow({ page: BLANK_PAGE, bounds });
    void window.showWebsite(url, title, isDark, new URL(this.pages.origin).hostname);
    return window;
  }

  /** Clears a website's stored data, so that the user does not stay signed in there. */
  async clearSiteData(address: string): Promise<void> {
    // All pages share one profile, so any of them can do this.
    await this.windows[0]?.clearSiteData(new URL(address).origin);
  }

  /**
   * Registers a task that must finish before the process exits, such as saving. The last one registered runs first.
   */
  beforeExit(task: () => Promise<void>): void {
    this.#finalTasks.push(task);
  }

  /** Quits, unless the user decides to keep one of the windows. */
  async requestQuit(): Promise<void> {
    for (const window of this.windows) if (!(await window.mayClose())) return;
    await this.quit();
  }

  /** Closes every window, then exits, unless a listener prevents that. */
  async quit(code = 0): Promise<void> {
    if (this.isQuitting) return;
    this.#launch.lock.takesArguments = false;
    this.emit("beforeQuit");
    const closed = Promise.allSettled(this.windows.map((window) => window.close()));
    // A page may hang or ask the user first, and a window may never appear; those are closed with the browser.
    await Promise.race([closed, sleep(CLOSE_PATIENCE_MS, undefined, { ref: false })]);
    const event = new QuitEvent();
    this.emit("willQuit", event);
    if (event.isPrevented) {
      this.#launch.lock.takesArguments = true;
      return;
    }
    this.emit("quit");
    await this.exit(code);
  }

  async exit(code: number): Promise<never> {
    this.#launch.lock.takesArguments = false;
    for (const task of this.#finalTasks.reverse()) await task().catch(() => {});
    await this.close();
    process.exit(code);
  }

  /** Closes the browser and releases the instance lock. */
  async close(): Promise<void> {
    await this.#browser.close();
    this.pages.close();
    this.#launch.lock.release();
  }

  async #openPage(address: string, bounds: Bounds): Promise<BrowserPage> {
    if (this.isQuitting) throw new BrowserGoneError("The program is ending.");
    if (this.#browser.isInUse) {
      await this.#giveKey(this.#browser);
      return this.#browser.openPage(address, bounds);
    }
    // A browser that has lost its last window exits by itself, and locks the profile until then.
    await this.#browser.close();
    const { userDataPath, hasDebuggingPort } = this.#launch.options;
    const profileFolder = browserFolder(userDataPath);
    this.#browser = this.#take(new Browser({ profileFolder, address, bounds, hasDebuggingPort }));
    return this.#browser.firstPage;
  }

  /** Gives the browser what our pages need and subscribes to their events. */
  #take(browser: Browser): Browser {
    this.pages.admitFirstVisit(this.#giveKey(browser));
    // Tests share terminals over the loopback address, which the browser offers only to a page with this permission.
    const forTests = this.#launch.options.hasDebuggingPort ? ["audioCapture"] : [];
    browser
      .send("Browser.grantPermissions", {
        origin: this.pages.origin,
        permissions: ["clipboardReadWrite", "clipboardSanitizedWrite", ...forTests],
      })
      .catch(() => {});
    browser.on("pageClosed", (targetId) => {
      this.#forget(this.#windowsByTarget.get(targetId));
      this.#windowsByTarget.delete(targetId);
    });
    browser.on("strangeWindow", (targetId) => {
      browser.send("Target.closeTarget", { targetId }).catch(() => {});
    });
    browser.on("frameLinkOpened", (url) => this.emit("frameLinkOpened", url));
    browser.on("navigationRequested", (targetId, url) => {
      this.#windowsByTarget.get(targetId)?.emit("navigationRequested", url);
    });
    browser.on("pageCrashed", (targetId, crash) => {
      const window = this.#windowsByTarget.get(targetId);
      if (!window) return;
      window.emit("crashed", crash);
      this.emit("pageGone", window, crash);
    });
    void browser.died.then((lastWords) => {
      if (!this.isQuitting) this.emit("browserGone", lastWords);
    });
    return browser;
  }

  async #giveKey(browser: Browser): Promise<void> {
    // A browser that has exited needs no cookie; its exit is reported elsewhere.
    await browser.send("Storage.setCookies", { cookies: [this.pages.cookie] }).catch(() => {});
  }

  #forget(window: ShellWindow | undefined): void {
    if (!window || !this.#windows.delete(window.id)) return;
    if (this.#focusedId === window.id) this.#focusedId = undefined;
    window.markClosed();
  }
}
