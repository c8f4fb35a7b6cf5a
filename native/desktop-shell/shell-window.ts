import { EventEmitter } from "node:events";
import { mkdir } from "node:fs/promises";
import type { Channel } from "#shared/link/channel.ts";
import { Link, type Remote } from "#shared/link/link.ts";
import type { PageCrash } from "./browser/browser.ts";
import type { Area, BrowserPage, WindowPlace, WindowState } from "./browser/browser-page.ts";
import { BrowserGoneError } from "./browser/debugging-pipe.ts";
import { findPath, listFolder } from "./folders.ts";
import type { MenuChoice, MenuItem } from "./menu.ts";
import { PAGE_MODULE, type PageForShell, SHELL_MODULE, type ShellForPages } from "./page-contract.ts";

/** A page that is still not ready after this long counts as failed. */
const LOAD_PATIENCE_MS = 60_000;
/** How long a page may take to say whether it can be closed. One that is only busy must not lose what was typed there. */
const ANSWER_PATIENCE_MS = 5000;

/**
 * A window of the program. The browser creates it shortly after this object, and operations wait for that.
 * Operations on a closed window do nothing.
 */
export class ShellWindow extends EventEmitter<{
  focus: [];
  blur: [];
  colorSchemeChanged: [isDark: boolean];
  /** Moved, resized, maximised or restored. */
  moved: [place: WindowPlace];
  crashed: [crash: PageCrash];
  menuChosen: [choice: MenuChoice];
  /** The website in this window wants to go to this address. */
  navigationRequested: [url: string];
}> {
  readonly id: number;
  readonly closed: Promise<void>;
  /** Resolves when the page reports that it is usable; rejects if it fails or closes first. */
  readonly loaded: Promise<void>;
  readonly #page: Promise<BrowserPage | undefined>;
  readonly #closing = Promise.withResolvers<void>();
  readonly #loading = Promise.withResolvers<void>();
  /** As last reported by the page. */
  place: WindowPlace | undefined;
  /** The window's screen, without the system's bars. */
  workArea: Area | undefined;
  /** The browser lets the user shrink a window without limit, so we resize it back to at least this size. */
  minimumSize: Pick<Area, "width" | "height"> = { width: 0, height: 0 };
  #isClosed = false;
  #link: Link | undefined;
  #readyPage = Promise.withResolvers<Remote<PageForShell>>();
  #menu: MenuItem[] = [];
  #waitingChannel: Channel | undefined;
  #onConnected: ((link: Link) => void) | undefined;

  /** `buildPages` settles when pages can be served: the first start builds them, which may take minutes. */
  constructor(id: number, page: Promise<BrowserPage>, buildPages: () => Promise<unknown>) {
    super();
    this.id = id;
    this.#page = page.catch(() => undefined);
    this.closed = this.#closing.promise;
    this.loaded = this.#loading.promise;
    this.loaded.catch(() => {});
    this.page.catch(() => {});
    void this.#giveUpLater(buildPages);
  }

  async #giveUpLater(buildPages: () => Promise<unknown>): Promise<void> {
    const patience = () => new Promise((resolve) => setTimeout(resolve, LOAD_PATIENCE_MS).unref());
    // Looking for the pages any earlier would hold up the rest of the program's start.
    await Promise.race([this.#page, patience()]);
    await buildPages().catch(() => {});
    await patience();
    this.#loading.reject(new Error("The page did not become ready."));
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** The page's interface for the shell. Waits while the page loads; rejects if the window closes first. */
  get page(): Promise<Remote<PageForShell>> {
    return this.#readyPage.promise;
  }

  /** The menu that this window shows; the page also listens for its accelerators. */
  setMenu(items: MenuItem[]): void {
    this.#menu = items;
    this.#drawMenu();
  }

  async setBounds(bounds: Partial<Area>): Promise<void> {
    await this.#withPage((page) => page.setBounds(bounds));
  }

  async setState(state: WindowState): Promise<void> {
    await this.#withPage((page) => page.setState(state));
  }

  /** Brings the window to the front, restoring it if it is minimised. */
  async show(): Promise<void> {
    await this.#withPage(async (page) => {
      const { state } = await page.getPlace();
      if (state === "minimized") await page.setState("normal");
      await page.bringToFront();
    });
  }

  async setTitle(title: string): Promise<void> {
    await this.#withPage((page) => page.evaluate(`document.title = ${JSON.stringify(title)}`));
  }

  async clearSiteData(origin: string): Promise<void> {
    await this.#withPage((page) => page.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" }));
  }

  async reload(): Promise<void> {
    await this.#withPage((page) => page.send("Page.reload"));
  }

  /** Navigates to an external website, which can neither change the window's title nor reach our host name. */
  async showWebsite(url: string, title: string, isDark: boolean, ownHostName: string): Promise<void> {
    await this.#withPage(async (page) => {
      page.isForeign = true;
      const source = `(${keepTitle})(${JSON.stringify(title)})`;
      await page.keepAwayFrom(ownHostName);
      await page.send("Page.enable");
      await page.send("Page.addScriptToEvaluateOnNewDocument", { source });
      await page.send("Emulation.setEmulatedMedia", {
        features: [{ name: "prefers-color-scheme", value: isDark ? "dark" : "light" }],
      });
      await page.send("Page.navigate", { url });
    });
  }

  /** Asks the user if closing this window would cut something off. A page that hangs is not waited for. */
  async mayClose(): Promise<boolean> {
    // A website, or a page that has only begun to load, holds nothing of the user's, and would not answer.
    if (!this.#link) return true;
    const isGuarded = this.page.then((page) => page.isClosingGuarded()).catch(() => false);
    const patience = new Promise<false>((resolve) => setTimeout(resolve, ANSWER_PATIENCE_MS, false).unref());
    if (!(await Promise.race([isGuarded, patience]))) return true;
    // The page's question must not wait behind another window.
    await this.show();
    return this.page.then((page) => page.mayClose()).catch(() => true);
  }

  async close(): Promise<void> {
    await this.#withPage((page) => page.close());
    await this.closed;
  }

  /** Sets the single listener for the page's connections: the first one, and one after every reload. */
  onConnected(listener: (link: Link) => void): void {
    this.#onConnected = listener;
    if (this.#waitingChannel) this.connect(this.#waitingChannel);
  }

  /** Called by the shell when the page has opened its connection. */
  connect(channel: Channel): void {
    // A page can connect before the program has finished starting; keep its channel until there is a listener.
    this.#waitingChannel = this.#onConnected ? undefined : channel;
    if (!this.#onConnected) return;
    this.#link?.close();
    const link = new Link(channel);
    this.#link = link;
    void link.closed.then(() => {
      if (this.#link === link && !this.#isClosed) this.#awaitPage();
    });
    const forPages: ShellForPages = {
      ready: () => {
        this.#readyPage.resolve(link.use<PageForShell>(PAGE_MODULE));
        this.#drawMenu();
        this.#loading.resolve();
      },
      failed: (reason) => this.#loading.reject(reason),
      focusChanged: (hasFocus) => void this.emit(hasFocus ? "focus" : "blur"),
      colorSchemeChanged: (isDark) => void this.emit("colorSchemeChanged", isDark),
      placeChanged: async (workArea) => {
        this.workArea = workArea;
        this.place = await this.#withPage((page) => page.getPlace());
        if (this.place) this.#keepMinimumSize(this.place, workArea);
        if (this.place) this.emit("moved", this.place);
        return this.place?.state ?? "normal";
      },
      setState: (state) => this.setState(state),
      toggleFullScreen: () =>
        this.#withPage(async (page) => {
          const { state } = await page.getPlace();
          await page.setState(state === "fullscreen" ? "normal" : "fullscreen");
        }),
      closeWindow: async () => {
        if (await this.mayClose()) await this.close();
      },
      menuChosen: (choice) => void this.emit("menuChosen", { ...choice, windowId: this.id }),
      pathOfFile: (id) => this.#pathOfFile(id),
      listFolder,
      findPath,
      makeFolder: async (path) => void (await mkdir(path)),
    };
    link.provide(SHELL_MODULE, forPages);
    this.#onConnected(link);
  }

  /** Called by the shell when the window has closed. */
  markClosed(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#link?.close();
    const error = new Error("The window was closed before its page was ready.");
    this.#loading.reject(error);
    this.#readyPage.reject(error);
    this.#closing.resolve();
  }

  #keepMinimumSize({ bounds, state }: WindowPlace, workArea: Area): void {
    // A small screen may have less room.
    const width = Math.max(bounds.width, Math.min(this.minimumSize.width, workArea.width));
    const height = Math.max(bounds.height, Math.min(this.minimumSize.height, workArea.height));
    const isTooSmall = width > bounds.width || height > bounds.height;
    if (isTooSmall && state === "normal") void this.setBounds({ width, height });
  }

  async #pathOfFile(id: string): Promise<string> {
    const path = await this.#withPage(async (page) => {
      const expression = `askedFiles[${JSON.stringify(id)}]`;
      const { result } = await page.send<{ result: { objectId: string } }>("Runtime.evaluate", {
        expression,
      });
      return (await page.send<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId })).path;
    });
    if (!path) throw new Error("This file lies nowhere on this machine.");
    return path;
  }

  /** The page is reloading: callers that need it wait for the new one. */
  #awaitPage(): void {
    this.#readyPage = Promise.withResolvers();
    this.page.catch(() => {});
  }

  #drawMenu(): void {
    // A page that reloads meanwhile gets the menu when it is back.
    this.page.then((page) => page.setMenu(this.#menu)).catch(() => {});
  }

  async #withPage<Result>(work: (page: BrowserPage) => Promise<Result>): Promise<Result | undefined> {
    const page = await this.#page;
    if (!page || this.#isClosed) return undefined;
    try {
      return await work(page);
    } catch (error) {
      // The window may close at any moment during a call.
      if (this.#isClosed || error instanceof BrowserGoneError) return undefined;
      throw error;
    }
  }
}

/** Runs in the external page. */
function keepTitle(title: string): void {
  if (window.top !== window) return;
  const keep = () => {
    if (document.title !== title) document.title = title;
  };
  addEventListener("DOMContentLoaded", () => {
    keep();
    new MutationObserver(keep).observe(document.head, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  });
}
