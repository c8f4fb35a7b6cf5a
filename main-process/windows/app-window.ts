import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { windowCreated, windowDestroyed } from "#shared/actions/windows.ts";
import type { BootData, WindowType } from "#shared/boot-data.ts";
import type { Dispose } from "#shared/dispose.ts";
import type { Link } from "#shared/link/link.ts";
import { logger } from "#shared/logger/logger.ts";
import type { MainStore } from "../application/main-store.ts";
import type { ActionRetranslator } from "../relay/action-retranslator.ts";
import { ReplicaFeed } from "../relay/replica-feed.ts";
import { onceRestored } from "./once-restored.ts";
import { placeByFocusedWindow } from "./placement.ts";
import { minimumPrimarySize } from "./primary-window-options.ts";

/** What every window of the program is connected to. */
export interface WindowServices {
  shell: DesktopShell;
  store: MainStore;
  actionRetranslator: ActionRetranslator;
  getBootData(windowId: number, link: Link): Omit<BootData, "state">;
}

const minimumSizes = { primary: minimumPrimarySize, preferences: { width: 1100, height: 440 } };

/** A window that shows a page of the program and keeps that page's replica of the state. */
export class AppWindow {
  readonly id: number;
  readonly type: WindowType;
  readonly closed: Promise<void>;
  readonly shellWindow: ShellWindow;
  readonly #shell: DesktopShell;

  constructor(shellWindow: ShellWindow, options: WindowServices & { type: WindowType }) {
    const { shell, type, store, actionRetranslator, getBootData } = options;
    const { id, closed } = shellWindow;
    this.id = id;
    this.type = type;
    this.closed = closed;
    this.shellWindow = shellWindow;
    shellWindow.minimumSize = minimumSizes[type];
    this.#shell = shell;

    // Wait for the settings, or the page would first appear in the wrong theme.
    let unsubscribe: Dispose = () => {};
    const stopWaiting = onceRestored(store, () => {
      const feed = new ReplicaFeed(store, (link) => getBootData(id, link), {
        hasRecordsOnRequest: type === "preferences",
      });
      unsubscribe = actionRetranslator.subscribe(feed, id);
      shellWindow.onConnected((link) => feed.connect(link));
    });
    shellWindow.loaded.then(
      () => void store.dispatch(windowCreated(id)),
      () => {},
    );
    void closed.then(() => {
      stopWaiting();
      unsubscribe();
      store.dispatch(windowDestroyed(id));
    });
  }

  /** Resolves once the page is usable. */
  async load(): Promise<void> {
    const label = `${this.type} (id: ${this.id})`;
    void this.closed.then(() => logger.info(`${label} process has been closed`));
    logger.info(`${label} process has started loading`);
    try {
      await this.shellWindow.loaded;
      logger.info(`${label} process has finished loading`);
    } catch (error) {
      logger.exception(`${label} process has failed to load`, error);
      throw error;
    }
  }

  show(): void {
    void this.shellWindow.show();
  }

  /** The window keeps its size, and also its position if no window has the focus. */
  moveToFocusedWindow(): void {
    const size = this.shellWindow.place?.bounds;
    const bounds = size && placeByFocusedWindow(this.#shell.focusedWindow, size, size);
    if (bounds) void this.shellWindow.setBounds(bounds);
  }

  destroy(): void {
    void this.shellWindow.close();
  }
}
