import { UserCancelDialogueError } from "#shared/errors.ts";
import { type FileEntry, fileExtensionOf } from "#shared/files/file-entry.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import type { StoreForUi } from "../app/window/create-store-for-ui.ts";
import { pathOfFile } from "../base/desktop/path-of-file.ts";
import { ViewState } from "../base/events/view-state.ts";
import type { ServiceProviders } from "../services/service-providers.ts";
import { notBegunNotice } from "./notices.ts";
import { LEFT_PANEL, RIGHT_PANEL, SftpPanel } from "./panel/sftp-panel.ts";
import { hasFailed, transfersBetweenSessionsSelector } from "./transfers/transfer-rows.ts";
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

  constructor(store: StoreForUi["store"], providers: ServiceProviders) {
    this.#store = store;
    this.transfers = new Transfers(
      store.dispatch,
      ({ sessionId, path }) => {
        for (const { browser } of [this.left, this.right]) {
          if (browser?.isWithin(sessionId, path)) browser.refreshQuietly();
        }
      },
      (copy) => {
        for (const panel of [this.left, this.right]) panel.offerToReconnectFor(copy);
      },
    );
    const services = { store, providers, transfers: this.transfers };
    this.left = new SftpPanel(LEFT_PANEL, services);
    this.right = new SftpPanel(RIGHT_PANEL, services);
  }

  /** Ends all copies, and shows the local disk beside an empty panel. */
  reset(): void {
    this.transfers.discardAll();
    this.left.show("localhost");
    this.right.show(null);
  }

  /** Uploads of edited files do not count: they are finished also without their window. */
  describeRunningWork(): string | undefined {
    const rows = transfersBetweenSessionsSelector(this.#store.getState()).filter((row) => !hasFailed(row));
    const count = rows.length + this.state.get().preparedCopies.length;
    if (count === 0) {
      return this.left.isChangingFiles || this.right.isChangingFiles
        ? "Files are still being changed or deleted. That ends with the window."
        : undefined;
    }
    const running =
      count === 1 ? "A copy is still running. It ends" : `${count} copies are still running. They end`;
    return `${running} with the window. A file that this would leave cut short is finished first; if this is the last window, Vellmar opens again only after that.`;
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
  }
}
