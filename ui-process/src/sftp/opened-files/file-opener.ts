import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { APPLICATIONS_MODULE } from "#shared/channels.ts";
import { fileExtensionOf } from "#shared/files/file-entry.ts";
import {
  associatedAppSelector,
  type FileTypeAppAssociation,
  saveFileTypeAppAssociation,
} from "#shared/state/sftp.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { ViewState } from "../../base/events/view-state.ts";
import type { SftpPanel } from "../panel/sftp-panel.ts";

/** A file whose application was not found. */
interface FailedFileOpening {
  filePath: string;
  appPath: string;
}

const OFFER_MS = 20_000;

const applications = () => loadFromBridge(APPLICATIONS_MODULE);

const suggestToSaveFileTypeAssociations = (association: FileTypeAppAssociation) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    timer: OFFER_MS,
    variant: "fileTypeAssociation",
    association,
    actions: [{ label: "Always", action: saveFileTypeAppAssociation(association) }],
  });

/** Opens the files of one panel in local applications. Failures go to the panel. */
export class FileOpener {
  readonly state = new ViewState<{ failedFilesOpening: FailedFileOpening[] }>({ failedFilesOpening: [] });
  #panel: SftpPanel;
  #store: StoreForUi["store"];

  constructor(panel: SftpPanel, store: StoreForUi["store"]) {
    this.#panel = panel;
    this.#store = store;
  }

  /** In the application that is associated with the file's type, else in the system's default one. */
  open(filename: string): Promise<void> {
    return this.#reporting(async () => {
      const path = await this.#localPathOf(filename);
      if (path) await this.#start(path, associatedAppSelector(this.#store.getState(), fileExtensionOf(path)));
    });
  }

  openWith(filename: string): Promise<void> {
    return this.#reporting(async () => {
      const appPath = await applications().chooseApplication();
      const path = appPath && (await this.#localPathOf(filename));
      if (!path || !(await this.#start(path, appPath))) return;
      const type = fileExtensionOf(path).toLowerCase();
      if (type && associatedAppSelector(this.#store.getState(), type) !== appPath) {
        this.#store.dispatch(suggestToSaveFileTypeAssociations({ type, appPath }));
      }
    });
  }

  chooseAnotherApp(failure: FailedFileOpening): Promise<void> {
    return this.#reporting(async () => {
      const appPath = await applications().chooseApplication();
      if (!appPath) return;
      const isOpened = await this.#start(failure.filePath, appPath);
      this.#forget(failure);
      const type = fileExtensionOf(failure.filePath);
      if (!isOpened || !type) return;
      this.#store.dispatch(saveFileTypeAppAssociation({ type, appPath }));
      this.#store.dispatch(analytics("fileTypeAssociated", { onScreen: "SFTP" }));
    });
  }

  openInDefaultApp(failure: FailedFileOpening): Promise<void> {
    this.#forget(failure);
    return this.#reporting(() => this.#start(failure.filePath));
  }

  forgetFailures(): void {
    this.state.change({ failedFilesOpening: [] });
  }

  async #localPathOf(filename: string): Promise<string | undefined> {
    const { host, browser } = this.#panel.state.get();
    if (!browser) return undefined;
    if (host !== "localhost") return this.#panel.edits.download(filename);
    return `${browser.session.currentPath.replace(/\/$/, "")}/${filename}`;
  }

  async #start(filePath: string, appPath?: string): Promise<boolean> {
    this.#store.dispatch(analytics("sftpFileOpened"));
    const isOpened = (await applications().openFile(filePath, appPath)) === "opened";
    if (!isOpened && appPath) {
      const others = this.state.get().failedFilesOpening.filter((other) => other.filePath !== filePath);
      this.state.change({ failedFilesOpening: [...others, { filePath, appPath }] });
    }
    return isOpened;
  }

  #forget(failure: FailedFileOpening): void {
    const failedFilesOpening = this.state.get().failedFilesOpening.filter((other) => other !== failure);
    this.state.change({ failedFilesOpening });
  }

  async #reporting(work: () => Promise<unknown>): Promise<void> {
    await work().catch(this.#panel.showError);
  }
}
