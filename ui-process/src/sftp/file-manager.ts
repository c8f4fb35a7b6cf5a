import { UserCancelDialogueError } from "#shared/errors.ts";
import { type FileEntry, fileExtensionOf } from "#shared/files/file-entry.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import type { StoreForUi } from "../app/window/create-store-for-ui.ts";
import { pathOfFile } from "../base/desktop/path-of-file.ts";
import { ViewState } from "../base/events/view-state.ts";
import type { ServiceProviders } from "../services/service-providers.ts";
import { lostHostNotice, notBegunNotice } from "./notices.ts";
import { LEFT_PANEL, RIGHT_PANEL, SftpPanel } from "./panel/sftp-panel.ts";
import { UnfinishedSessions } from "./panel/unfinished-sessions.ts";
import {
  hasFailed,
  type TransferRow,
  transferStreamsSelector,
  transfersBetweenSessionsSelector,
} from "./transfers/transfer-rows.ts";
import { Transfers } from "./transfers/transfers.ts";

/** A copy whose files are still being listed, or whose questions are not answered yet. */
interface PreparedCopy {
  id: string;
  name: string;
  extension: string;
  /** Ends the listing. */
  giveUp: () => void;
}

/** A window's two panels and the copies between them. */
export class FileManager {
  readonly state = new ViewState<{ preparedCopies: PreparedCopy[] }>({ preparedCopies: [] });
  readonly transfers: Transfers;
  readonly left: SftpPanel;
  readonly right: SftpPanel;
  #store: StoreForUi["store"];
  #unfinished: UnfinishedSessions;

  constructor(store: StoreForUi["store"], providers: ServiceProviders) {
    this.#store = store;
    this.transfers = new Transfers(
      store.dispatch,
      ({ sessionId, path }) => {
        this.#unfinished.closeUnused();
        for (const { browser } of [this.left, this.right]) {
          if (browser?.isWithin(sessionId, path)) browser.refreshQuietly();
        }
      },
      (copy) => {
        for (const panel of [this.left, this.right]) panel.offerToReconnectFor(copy);
        const host = this.#unfinished.lostHostOf(copy);
        if (host) store.dispatch(lostHostNotice(host.displayLabel));
      },
    );
    this.#unfinished = new UnfinishedSessions((sessionId) => this.#isCopying(sessionId));
    const services = { store, providers, transfers: this.transfers, unfinished: this.#unfinished };
    this.left = new SftpPanel(LEFT_PANEL, services);
    this.right = new SftpPanel(RIGHT_PANEL, services);
  }

  /** Ends all copies, and shows the local disk beside an empty panel. */
  reset(): void {
    this.transfers.discardAll();
    this.left.show("localhost");
    this.right.show(null);
    this.#unfinished.closeAll();
  }

  /** Uploads of edited files do not count: they are finished also without their window. */
  describeRunningWork(): string | undefined {
    const running = transfersBetweenSessionsSelector(this.#store.getState()).filter((row) => !hasFailed(row));
    const count = running.length + this.state.get().preparedCopies.length;
    if (count === 0) {
      const isChanging = [this.left, this.right].some(({ browser }) => browser?.isChanging);
      return isChanging || this.#unfinished.areChanging
        ? "Files are still being changed or deleted. That ends with the window."
        : undefined;
    }
    return count === 1
      ? "A copy is still running. It ends with the window."
      : `${count} copies are still running. They end with the window.`;
  }

  /** Until a copy is prepared, nothing tells what it will use. */
  #isCopying(sessionId: string): boolean {
    const isUsedBy = ({ source, destination }: TransferRow) =>
      [source.sessionId, destination.sessionId].includes(sessionId);
    return (
      this.state.get().preparedCopies.length > 0 ||
      transferStreamsSelector(this.#store.getState()).some(isUsedBy)
    );
  }

  refreshQuietly(): void {
    for (const { browser } of [this.left, this.right]) browser?.refreshQuietly();
  }

  otherPanel(panel: SftpPanel): SftpPanel {
    return panel === this.left ? this.right : this.left;
  }

  async copyToOtherPanel(source: SftpPanel, items: FileEntry[]): Promise<void> {
    const target = this.otherPanel(source);
    const [from, to, first] = [source.browser, target.browser, items[0]];
    if (!from || !to || !first) return;
    await this.#prepare(first.filename, first.extension, target, async (signal) => {
      const { requestTransfer } = this.transfers.questions;
      const { folder } = from.session;
      const handle = await to.files.copy(folder, items, to.session.folder, requestTransfer, signal);
      if (handle) this.transfers.start(handle);
    });
  }

  async copyFromDesktop(dropped: File[], target: SftpPanel): Promise<void> {
    const [to, first] = [target.browser, dropped[0]];
    if (!to || !first) return;
    const { folder } = to.session;
    await this.#prepare(first.name, fileExtensionOf(first.name).toLowerCase(), target, async (signal) => {
      const paths = await Promise.all(dropped.map(pathOfFile));
      for await (const handle of to.files.copyPaths(
        paths,
        folder,
        this.transfers.questions.requestTransfer,
        signal,
      )) {
        this.transfers.start(handle);
      }
    });
  }

  async #prepare(
    name: string,
    extension: string,
    target: SftpPanel,
    work: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const controller = new AbortController();
    const copy = { id: crypto.randomUUID(), name, extension, giveUp: () => controller.abort() };
    this.state.change({ preparedCopies: [...this.state.get().preparedCopies, copy] });
    const path = target.browser!.session.currentPath;
    await work(controller.signal)
      .catch(UserCancelDialogueError.swallow)
      .catch((error) => {
        target.showError(error);
        // The offer to reconnect, which takes the place of that error, says nothing of the copy.
        if (isConnectionLost(error)) this.#store.dispatch(notBegunNotice(path));
      });
    this.state.change({ preparedCopies: this.state.get().preparedCopies.filter((other) => other !== copy) });
    this.#unfinished.closeUnused();
  }
}
