import type { Connection } from "#shared/connecting/connection.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { Dispose } from "#shared/dispose.ts";
import type { FileSession } from "#shared/files/file-session.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import type { TransferDescription } from "#shared/files/files-module.ts";
import type { Host } from "#shared/records/host.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { ViewState } from "../../base/events/view-state.ts";
import type { ServiceProviders } from "../../services/service-providers.ts";
import { startAgainNotice, unfinishedChangeNotice } from "../notices.ts";
import { FileOpener } from "../opened-files/file-opener.ts";
import { RemoteEdits } from "../opened-files/remote-edits.ts";
import type { Transfers } from "../transfers/transfers.ts";
import { FolderBrowser } from "./folder-browser.ts";

export const LEFT_PANEL = "sftp-container-left";
export const RIGHT_PANEL = "sftp-container-right";
export type PanelId = typeof LEFT_PANEL | typeof RIGHT_PANEL;

type PanelHost = Host | "localhost" | null;

export interface PanelServices {
  store: StoreForUi["store"];
  providers: ServiceProviders;
  transfers: Transfers;
}

interface PanelState {
  host: PanelHost;
  /** Differs for every attempt to connect, so that late news of an earlier one can be ignored. */
  attemptId: string;
  isConnecting: boolean;
  /** Stays while its connection is lost, so that the panel can come back in its folder. */
  browser: FolderBrowser | null;
  isPickingHost: boolean;
  error: string;
  connectionError: string;
}

/** A connection that is ready, but that the user can still cancel. */
interface OpenedSession {
  browser: FolderBrowser;
  forgetAbort?: Dispose;
}

const initialState: PanelState = {
  host: null,
  attemptId: "",
  isConnecting: false,
  browser: null,
  isPickingHost: false,
  error: "",
  connectionError: "",
};

const CONNECTION_LOST = "The connection was lost";

/** One side of the screen: the host that it shows, and the life of its connection. */
export class SftpPanel {
  readonly id: PanelId;
  readonly state = new ViewState(initialState);
  readonly edits: RemoteEdits;
  readonly opener: FileOpener;
  #services: PanelServices;
  #isLost = false;
  /** Sessions that the panel has left in the middle of a deletion or another change. */
  #leftChanging = new Set<FileSession>();
  /** The ids of sessions that the panel has left, and that have ended since. */
  #leftEnded = new Set<string>();

  constructor(id: PanelId, services: PanelServices) {
    this.id = id;
    this.#services = services;
    this.edits = new RemoteEdits(this, services);
    this.opener = new FileOpener(this, services.store);
  }

  get browser(): FolderBrowser | null {
    return this.state.get().browser;
  }

  /** Whether a change of files is under way here, or on a host that the panel has left. */
  get isChangingFiles(): boolean {
    return this.browser?.isChanging || this.#leftChanging.size > 0;
  }

  get hostName(): string {
    const { host } = this.state.get();
    return host === "localhost" ? "Local" : (host?.displayLabel ?? "");
  }

  /** Whatever fails on a lost connection fails for that reason, and the remedy is to reconnect. */
  readonly showError = ({ message }: Error): void =>
    this.state.change(this.#isLost ? { connectionError: CONNECTION_LOST } : { error: message });

  /**
   * A copy that uses a lost connection cannot be retried before, and not at all once the panel has left that connection.
   * The user may have dismissed the first offer.
   */
  offerToReconnectFor({ source, destination }: TransferDescription): void {
    const ids = [source.sessionId, destination.sessionId];
    if (ids.some((id) => this.#leftEnded.has(id))) this.#services.store.dispatch(startAgainNotice());
    const { browser, isConnecting } = this.state.get();
    if (!this.#isLost || !browser || isConnecting || !ids.includes(browser.session.sessionId)) return;
    this.state.change({ connectionError: CONNECTION_LOST });
  }

  async pickHost(): Promise<void> {
    // The user may want the lost host back. `changeHost` asks about any other.
    if (this.#isLost || (await this.edits.confirmLeaving())) this.state.change({ isPickingHost: true });
  }

  async changeHost(host: PanelHost): Promise<void> {
    const { host: former } = this.state.get();
    const isSame = host instanceof Object && former instanceof Object && host.local_id === former.local_id;
    if (this.#isLost && isSame) {
      // The copies that have failed with the connection can then be retried.
      this.state.change({ isPickingHost: false });
      this.connect();
    } else if (await this.edits.confirmLeaving()) this.show(host);
  }

  /** Leaves the current host without asking. Its connection stays open for what still goes on there. */
  show(host: PanelHost): void {
    this.edits.release();
    this.opener.forgetFailures();
    this.#leaveSession();
    this.#isLost = false;
    this.state.change({ ...initialState, host });
    if (host) this.connect();
  }

  /** Also reconnects, with the host's record as it is now. For a host, the view then runs the connection flow. */
  connect(): void {
    const { host: former } = this.state.get();
    const host =
      former && former !== "localhost"
        ? (hostByIdSelector(this.#services.store.getState(), former.local_id) ?? former)
        : former;
    const attemptId = crypto.randomUUID();
    this.state.change({ host, attemptId, isConnecting: true, error: "", connectionError: "" });
    if (host === "localhost") void this.#connectLocal(attemptId);
  }

  /** The last step of the connection flow. */
  readonly openSession = async (connection: Connection): Promise<OpenedSession> => {
    const { getFiles, inProcess } = this.#services.providers;
    const files = await getFiles();
    if (this.browser?.files === files) {
      // The lost session goes on, so that its failed copies can be retried.
      const { session } = this.browser;
      await session.reconnect(connection, inProcess);
      return { browser: await this.#browse(files, session) };
    }
    const session = await files.connect(connection, inProcess);
    const forgetAbort = onAbortSignal(connection.signal, () => session.close());
    const browser = await this.#browse(files, session).catch((error) => {
      session.close();
      throw error;
    });
    return { browser, forgetAbort };
  };

  readonly connected = ({ browser, forgetAbort }: OpenedSession): void => {
    forgetAbort?.();
    this.#adopt(browser);
  };

  readonly cancelConnecting = (): void => {
    if (this.browser) this.state.change({ isConnecting: false, attemptId: "" });
    else this.show(null);
  };

  /** Gives the reason why the connection of an attempt has ended. */
  connectionFailed(attemptId: string, message: string): void {
    if (attemptId === this.state.get().attemptId) this.state.change({ connectionError: message });
  }

  /** The service host can end in the middle of it, as at a log-out, and the next one is then tried. */
  async #connectLocal(attemptId: string, triesLeft = 3): Promise<void> {
    const isCurrent = () => this.state.get().attemptId === attemptId;
    try {
      const files = await this.#services.providers.getFiles();
      const browser = await this.#browse(files, await files.connectLocal());
      if (isCurrent()) this.#adopt(browser);
      else browser.session.close();
    } catch {
      if (!isCurrent()) return;
      if (triesLeft > 1) await this.#connectLocal(attemptId, triesLeft - 1);
      else this.show(null);
    }
  }

  #browse(files: FilesClient, session: FileSession): Promise<FolderBrowser> {
    const { hostName } = this;
    const onError = (error: Error, isChange = false) => {
      if (this.browser?.session === session) this.showError(error);
      else if (isChange) this.#services.store.dispatch(unfinishedChangeNotice(hostName, error));
    };
    return FolderBrowser.open({ files, session, onError }, this.browser?.state.get());
  }

  #adopt(browser: FolderBrowser): void {
    this.#isLost = false;
    if (this.browser?.session !== browser.session) this.#leaveSession();
    this.state.change({ browser, isConnecting: false });
    this.edits.resume(browser.files);
    // A session on this computer ends only with its service host. Waiting for that must not keep the `FolderBrowser`, with
    // all files of its folder, in memory.
    const { session } = browser;
    void session.finished.then(() => {
      if (this.browser?.session === session) this.#lose();
    });
  }

  /** The session ends with the last change and the last copy that use it. */
  #leaveSession(): void {
    const { host, browser } = this.state.get();
    if (!browser) return;
    const { session, changed } = browser;
    this.#leftChanging.add(session);
    void changed.then(() => {
      this.#leftChanging.delete(session);
      session.close();
    });
    // All sessions on this computer have one id, and none needs a connection.
    if (host !== "localhost") void session.finished.then(() => this.#leftEnded.add(session.sessionId));
  }

  #lose(): void {
    const { host, connectionError } = this.state.get();
    this.#isLost = true;
    // The local disk is only lost with the service host, and another one needs nothing from the user.
    if (host === "localhost") this.connect();
    else this.state.change({ error: "", connectionError: connectionError || CONNECTION_LOST });
  }
}
