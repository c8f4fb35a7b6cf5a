import { EventEmitter } from "node:events";
import { take } from "typed-redux-saga";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { deactivateHistoryByWindowId } from "#shared/actions/entities.ts";
import {
  type ConnectionInNewWindow,
  openConnectionsInExistedWindow,
  serviceHostsEnded,
} from "#shared/actions/windows.ts";
import type { BootData } from "#shared/boot-data.ts";
import type { CrashReports } from "#shared/bridge-modules.ts";
import {
  APPLICATIONS_MODULE,
  AUTH_MODULE,
  CRASH_REPORTS_MODULE,
  KEYS_MODULE,
  SECURE_ENCLAVE_MODULE,
  WINDOWS_MODULE,
} from "#shared/channels.ts";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import type { Link } from "#shared/link/link.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { SettingsFile } from "#shared/node/settings-file.ts";
import { isAuthorizedSelector, setAuthorized } from "#shared/state/authorized.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { keysForPage } from "../keys/keys-for-page.ts";
import { tryHandleDeeplink } from "../links/handle-deeplink.ts";
import { applicationsForPage } from "../opened-files/applications-for-page.ts";
import { ActionRetranslator } from "../relay/action-retranslator.ts";
import { secureEnclave } from "../secure-enclave/secure-enclave.ts";
import { authForPage } from "../sign-in/auth-for-page.ts";
import type { AppUpdateManager } from "../updates/app-update-manager.ts";
import { NodeProcessOrchestrator } from "../utility-processes/node-process-orchestrator.ts";
import { AppWindow, type WindowServices } from "../windows/app-window.ts";
import { placeByFocusedWindow } from "../windows/placement.ts";
import { minimumPrimarySize, primaryWindowOptions } from "../windows/primary-window-options.ts";
import { WindowStateKeeper } from "../windows/window-state-keeper.ts";
import { windowsForPage } from "../windows/windows-for-page.ts";
import { createMainStore } from "./main-store.ts";

interface ApplicationOptions {
  version: string;
  userDataPath: string;
  /** Facts about this installation, which are passed to the other processes. */
  environment: CollectedEnvironment;
  /** The link with which the program was started. */
  deeplink: string | null;
}

type NewWindowOrigin = "SystemMenu" | "Shortcut" | "Dock";

/** Commands of the menu and the dock. */
interface ApplicationEvents {
  "menu:vaults": [chosenIn: number];
  "menu:sftp": [chosenIn: number];
  "menu:check-for-update": [];
  "menu:about": [];
  "menu:show-windows": [];
  "dock:show-windows": [];
  "menu:preferences": [];
  "menu:open-local-terminal": [chosenIn: number];
  "menu:open-serial-terminal": [chosenIn: number];
  "menu:new-window": [isTriggeredByShortcut: boolean];
  "dock:new-window": [];
}

/** Owns the authoritative state and the primary windows. */
export class MainApplication extends EventEmitter<ApplicationEvents> {
  readonly options: ApplicationOptions;
  readonly shell: DesktopShell;
  readonly actionRetranslator = new ActionRetranslator();
  readonly nodeProcessOrchestrator: NodeProcessOrchestrator;
  readonly store;
  readonly runner;
  /** The primary windows in the order in which they were made. */
  windows: AppWindow[] = [];
  /** Resolves when the first primary window is usable or has failed. */
  readonly firstWindow: Promise<AppWindow | undefined>;
  /** Set by a guard that closes the program: no new window opens from then on. */
  isClosing = false;
  /** Only where the installation has an updater. */
  updateManager: AppUpdateManager | undefined;
  /** Resolves once the state knows whether there is a user; until then it says that there is none. */
  readonly isUserKnown: Promise<unknown>;
  readonly #stateKeeper: WindowStateKeeper;
  readonly #settingsFile: SettingsFile;

  constructor(shell: DesktopShell, options: ApplicationOptions) {
    super();
    this.options = options;
    this.shell = shell;
    this.#stateKeeper = new WindowStateKeeper(options.userDataPath);
    this.#settingsFile = new SettingsFile(options.userDataPath, deviceSettings);
    shell.beforeExit(() => this.#settingsFile.saved());
    const { store, runner } = createMainStore(this.actionRetranslator);
    this.store = store;
    this.runner = runner;
    this.isUserKnown = runner
      .run(function* () {
        yield* take(setAuthorized.type);
      })
      .toPromise();
    this.nodeProcessOrchestrator = new NodeProcessOrchestrator({
      runner,
      dispatch: store.dispatch,
      settingsFile: this.#settingsFile,
    });
    this.firstWindow = this.#addPrimaryWindow(shell.firstWindow);
  }

  getBootData(windowId: number, link: Link): Omit<BootData, "state"> {
    // A page's sessions end with it, also when it crashes or reloads; their logs are complete a moment later.
    void link.closed.then(() => this.store.dispatch(deactivateHistoryByWindowId(windowId)));
    void this.nodeProcessOrchestrator
      .serve(link)
      .then(() => this.store.dispatch(serviceHostsEnded(windowId)));
    link.provide(CRASH_REPORTS_MODULE, {
      keep: (report) => crashReporting.keep(report),
    } satisfies CrashReports);
    link.provide(SECURE_ENCLAVE_MODULE, secureEnclave);
    link.provide(AUTH_MODULE, authForPage);
    link.provide(KEYS_MODULE, keysForPage(this, windowId));
    link.provide(WINDOWS_MODULE, windowsForPage(this, windowId));
    link.provide(APPLICATIONS_MODULE, applicationsForPage(this, windowId));
    const deviceSettings = this.#settingsFile.share(link, windowId !== backgroundProcessId);
    return {
      hasDeveloperTools: Boolean(process.env.VELLMAR_DEVELOPER_TOOLS),
      isWorkbench: Boolean(process.env.STORYBOOK_MODE),
      windowId,
      environment: this.options.environment,
      deviceSettings,
    };
  }

  get windowServices(): WindowServices {
    const { shell, store, actionRetranslator } = this;
    return { shell, store, actionRetranslator, getBootData: (id, link) => this.getBootData(id, link) };
  }

  /** Resolves to the window once its page is usable, or to undefined if no window may open or its page failed. */
  async makeNewPrimaryWindow(connections?: ConnectionInNewWindow[]): Promise<AppWindow | undefined> {
    const isSecondWithoutUser = this.windows.length === 1 && !isAuthorizedSelector(this.store.getState());
    if (this.isClosing || this.shell.isQuitting || isSecondWithoutUser) return undefined;
    // A start from a launcher finds no window focused. Without a place of its own, the new one would hide an old one.
    const latest = this.windows.at(-1)?.shellWindow;
    const bounds = latest
      ? placeByFocusedWindow(this.shell.focusedWindow ?? latest, minimumPrimarySize)
      : this.#stateKeeper.savedBounds;
    const opened = this.#addPrimaryWindow(this.shell.openWindow(primaryWindowOptions(bounds)));
    // Kept for the window's page until it starts.
    const windowId = this.windows.at(-1)!.id;
    if (connections) this.store.dispatch(openConnectionsInExistedWindow({ windowId, connections }));
    return opened;
  }

  async #addPrimaryWindow(shellWindow: ShellWindow): Promise<AppWindow | undefined> {
    const window = new AppWindow(shellWindow, { ...this.windowServices, type: "primary" });
    this.#stateKeeper.manage(shellWindow, this.windows.length === 0);
    this.windows.push(window);
    void window.closed.then(() => {
      this.windows = this.windows.filter((other) => other !== window);
    });
    try {
      await window.load();
      return window;
    } catch {
      window.destroy();
      return undefined;
    }
  }

  getFocusedWindow(): AppWindow | undefined {
    return this.windows.find(({ id }) => id === this.shell.focusedWindow?.id);
  }

  /** The window with this id if it is a primary one, else the focused or the newest one. */
  getPrimaryWindowForAnAction(id?: number): AppWindow | undefined {
    return this.windows.find((window) => window.id === id) ?? this.getFocusedWindow() ?? this.windows.at(-1);
  }

  async showPrimaryWindowForAnAction(id?: number): Promise<AppWindow | undefined> {
    const window = this.getPrimaryWindowForAnAction(id) ?? (await this.makeNewPrimaryWindow());
    window?.show();
    return window;
  }

  /** `chosenIn` is the window in which the user gave the command; another one may have the focus by now. */
  async handleInPrimaryWindow(chosenIn: number, work: (windowId: number) => void): Promise<void> {
    const window = await this.showPrimaryWindowForAnAction(chosenIn);
    if (window) work(window.id);
  }

  /** Returns the id of the most recently created window. */
  showLastFocusedWindow(): number {
    const window = this.windows.at(-1);
    if (!window) throw new Error("There is no primary window.");
    window.show();
    return window.id;
  }

  showAllWindows(): void {
    for (const window of this.windows) window.show();
    if (this.windows.length === 0) void this.makeNewPrimaryWindow();
  }

  /** Handles a deep link. An invalid one is ignored. */
  tryHandleDeeplink(link: string | null): void {
    const { dispatch } = this.store;
    tryHandleDeeplink(link, { dispatch, showLastFocusedWindow: () => this.showLastFocusedWindow() });
  }

  async openNewPrimaryWindow(newWindowOrigin: NewWindowOrigin): Promise<void> {
    await this.isUserKnown;
    if (!isAuthorizedSelector(this.store.getState())) return;
    const windowsCount = this.windows.length + 1;
    this.store.dispatch(analytics("newMainWindowOpened", { newWindowOrigin, windowsCount }));
    void this.makeNewPrimaryWindow();
  }
}
