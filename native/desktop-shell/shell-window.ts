import { EventEmitter } from "node:events";
import type { Channel } from "#shared/link/channel.ts";
import { Link } from "#shared/link/link.ts";
import type { Area, Browser, BrowserPage, PageCrash, WindowPlace, WindowState } from "./browser/browser.ts";
import { SHELL_MODULE, type ShellForPages } from "./shell-for-pages.ts";

/** A page that is still not ready after this long counts as failed. */
const LOAD_PATIENCE_MS = 60_000;

/**
 * A window of the program. The browser makes it a moment later than this object; operations that need it wait.
 * A window that has closed takes every operation and does nothing.
 */
export class ShellWindow extends EventEmitter<{
  focus: [];
  blur: [];
  /** Moved, resized, maximised or restored. */
  moved: [place: WindowPlace];
  crashed: [crash: PageCrash];
}> {
  readonly id: number;
  readonly closed: Promise<void>;
  /** Settles when the page says that it can be used; rejects when it fails or is gone before. */
  readonly loaded: Promise<void>;
  readonly #browser: Browser;
  readonly #page: Promise<BrowserPage | undefined>;
  readonly #closing = Promise.withResolvers<void>();
  readonly #loading = Promise.withResolvers<void>();
  /** As the page has told it last. */
  place: WindowPlace | undefined;
  /** What the system's own bars leave free of the screen on which the window stands. */
  workArea: Area | undefined;
  #isClosed = false;
  #link: Link | undefined;
  #waitingChannel: Channel | undefined;
  #onConnected: ((link: Link) => void) | undefined;

  constructor(id: number, browser: Browser, page: Promise<BrowserPage>) {
    super();
    this.id = id;
    this.#browser = browser;
    this.#page = page.catch(() => undefined);
    this.closed = this.#closing.promise;
    this.loaded = this.#loading.promise;
    const patience = setTimeout(
      () => this.#loading.reject(new Error("The page did not become ready.")),
      LOAD_PATIENCE_MS,
    ).unref();
    this.loaded.catch(() => {}).finally(() => clearTimeout(patience));
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** The line to the page as it is now; none while it loads. */
  get link(): Link | undefined {
    return this.#link;
  }

  async setBounds(bounds: Partial<Area>): Promise<void> {
    await this.#withPage((page) => this.#browser.setBounds(page, bounds));
  }

  async setState(state: WindowState): Promise<void> {
    await this.#withPage((page) => this.#browser.setState(page, state));
  }

  /** Brings the window to the front, out of the task bar if need be. */
  async show(): Promise<void> {
    await this.#withPage(async (page) => {
      const { state } = await this.#browser.getPlace(page);
      if (state === "minimized") await this.#browser.setState(page, "normal");
      await this.#browser.send(undefined, "Target.activateTarget", { targetId: page.targetId });
    });
  }

  async setTitle(title: string): Promise<void> {
    await this.evaluate(`document.title = ${JSON.stringify(title)}`);
  }

  /** Runs an expression in the page, as if the user had clicked there. */
  async evaluate(expression: string): Promise<void> {
    await this.#withPage((page) =>
      this.#browser.send(page, "Runtime.evaluate", { expression, userGesture: true }),
    );
  }

  async send<Result>(method: string, params: object = {}): Promise<Result | undefined> {
    return this.#withPage((page) => this.#browser.send<Result>(page, method, params));
  }

  async close(): Promise<void> {
    await this.#withPage(({ targetId }) => this.#browser.send(undefined, "Target.closeTarget", { targetId }));
    await this.closed;
  }

  /** Takes the one listener for each connection of the page: its first, and one after every reload. */
  onConnected(listener: (link: Link) => void): void {
    this.#onConnected = listener;
    if (this.#waitingChannel) this.connect(this.#waitingChannel);
  }

  /** For the shell: the page has opened its connection. */
  connect(channel: Channel): void {
    // A page can be faster than the program's own start; nobody would hear what it says.
    this.#waitingChannel = this.#onConnected ? undefined : channel;
    if (!this.#onConnected) return;
    this.#link?.close();
    const link = new Link(channel);
    this.#link = link;
    const forPages: ShellForPages = {
      ready: () => this.#loading.resolve(),
      failed: (reason) => this.#loading.reject(reason),
      focusChanged: (hasFocus) => void this.emit(hasFocus ? "focus" : "blur"),
      placeChanged: async (workArea) => {
        this.workArea = workArea;
        this.place = await this.#withPage((page) => this.#browser.getPlace(page));
        if (this.place) this.emit("moved", this.place);
        return this.place?.state ?? "normal";
      },
    };
    link.provide(SHELL_MODULE, forPages);
    this.#onConnected(link);
  }

  /** For the shell: the window is gone. */
  markClosed(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#link?.close();
    this.#loading.reject(new Error("The window was closed before its page was ready."));
    this.#closing.resolve();
  }

  async #withPage<Result>(work: (page: BrowserPage) => Promise<Result>): Promise<Result | undefined> {
    const page = await this.#page;
    if (!page || this.#isClosed) return undefined;
    try {
      return await work(page);
    } catch (error) {
      // It may close at any moment while we speak to it.
      if (this.#isClosed || this.#browser.isClosing) return undefined;
      throw error;
    }
  }
}
