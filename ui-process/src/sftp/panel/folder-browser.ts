import { UserCancelDialogueError } from "#shared/errors.ts";
import type { FileAttributes, FileEntry } from "#shared/files/file-entry.ts";
import type { FileSession } from "#shared/files/file-session.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import { ViewState } from "../../base/events/view-state.ts";

interface FolderState {
  path: string;
  entries: FileEntry[];
  hasParentDirectory: boolean;
  /** Empty but for the local disk on Windows. */
  logicalDiskList: FileEntry[];
  /** The visited folders, and the position of the current one among them. */
  history: string[];
  historyIndex: number;
  isLoading: boolean;
}

interface BrowserInit {
  files: FilesClient;
  session: FileSession;
  /** `isChange` tells that the user's change has failed, and not only a look at the folder. */
  onError: (error: Error, isChange?: boolean) => void;
}

/**
 * Moves one session through its folders and changes their entries. Operations run one after the other, because each
 * relies on the session's current folder. Their failures go to `onError`.
 */
export class FolderBrowser {
  readonly files: FilesClient;
  readonly session: FileSession;
  readonly state: ViewState<FolderState>;
  #onError: BrowserInit["onError"];
  #queue = Promise.resolve();
  /** Settles with the last change that the user has begun. */
  changed = Promise.resolve();
  #changesCount = 0;
  #awaitedCount = 0;
  #isRefreshQueued = false;
  #stopCount = 0;

  /** Lists the first folder: the one that a lost connection was in, else the session's own, else the root. */
  static async open(init: BrowserInit, former?: FolderState): Promise<FolderBrowser> {
    const browser = new FolderBrowser(init, former);
    const places = new Set([former?.path ?? ".", ".", "/"]);
    for (const [index, place] of [...places].entries()) {
      try {
        await browser.#visit(place);
        break;
      } catch (error) {
        if (index === places.size - 1) throw error;
      }
    }
    // On Windows, this can take as long as a network drive whose server is away.
    init.session.getLogicalDiskList().then(
      (logicalDiskList) => browser.state.change({ logicalDiskList }),
      () => {},
    );
    return browser;
  }

  private constructor({ files, session, onError }: BrowserInit, former?: FolderState) {
    this.files = files;
    this.session = session;
    this.#onError = onError;
    this.state = new ViewState<FolderState>({
      path: "",
      entries: [],
      hasParentDirectory: false,
      logicalDiskList: [],
      history: former?.history ?? [],
      historyIndex: former?.historyIndex ?? -1,
      isLoading: false,
    });
  }

  /** Whether the current folder is the given one, or lies below it. */
  isWithin(sessionId: string, path: string): boolean {
    const withSlash = (folder: string) => folder.replace(/\/?$/, "/");
    return (
      sessionId === this.session.sessionId && withSlash(this.state.get().path).startsWith(withSlash(path))
    );
  }

  goTo(path: string): Promise<void> {
    return this.#run(() => this.#visit(path));
  }

  moveInHistory(step: 1 | -1): Promise<void> {
    return this.#run(async () => {
      const { history, historyIndex } = this.state.get();
      const path = history[historyIndex + step];
      if (path === undefined) return;
      try {
        await this.#list(path);
        this.state.change({ historyIndex: historyIndex + step });
      } catch (error) {
        // A folder that is gone would block the way to those behind it.
        this.state.change({
          history: history.toSpliced(historyIndex + step, 1),
          historyIndex: historyIndex + Math.min(step, 0),
        });
        throw error;
      }
    });
  }

  /** Enters a folder, or a link that leads to one. Anything else is left to `openFile`. */
  enter({ filename, isDirectory, isLink }: FileEntry, openFile: () => void): Promise<void> {
    return this.#run(async () => {
      if (isDirectory || (isLink && (await this.session.followLink(filename)).isDirectory))
        await this.#visit(filename);
      else openFile();
    });
  }

  /**
   * The entry's attributes as they are now, and of a link those of what it leads to; undefined if that fails. The panel
   * stays in its folder meanwhile.
   */
  async findAttributes({ filename }: FileEntry): Promise<FileAttributes | undefined> {
    let found: FileAttributes | undefined;
    await this.#run(async () => {
      found = (await this.session.followLink(filename)).attrs;
    });
    return found;
  }

  /** Gives up what the user waits for, also what has not begun. */
  stop(): void {
    this.#stopCount++;
    this.session.stopWork();
  }

  refresh(): Promise<void> {
    return this.#run(() => this.#list("."));
  }

  /** For a refresh that the user did not ask for: it neither blocks the panel nor reports a failure. */
  refreshQuietly(): void {
    if (this.#isRefreshQueued) return;
    this.#isRefreshQueued = true;
    this.#queue = this.#queue.then(() => {
      this.#isRefreshQueued = false;
      return this.#list(".").catch(() => {});
    });
  }

  /** Changes the current folder and lists it again, also after a failure, as part of the work may be done. */
  change(work: (session: FileSession) => Promise<void>): Promise<void> {
    this.#changesCount++;
    this.changed = this.#run(async () => {
      await work(this.session)
        .catch(UserCancelDialogueError.swallow)
        .catch((error) => this.#onError(error, true));
      await this.#list(".");
    }).finally(() => {
      this.#changesCount--;
    });
    return this.changed;
  }

  get isChanging(): boolean {
    return this.#changesCount > 0;
  }

  #run(work: () => Promise<void>): Promise<void> {
    this.#countAwaited(1);
    const stopCount = this.#stopCount;
    this.#queue = this.#queue
      .then(() => (stopCount === this.#stopCount ? work() : undefined))
      .catch((error) => void UserCancelDialogueError.swallow(error))
      .catch((error) => this.#onError(error))
      .finally(() => this.#countAwaited(-1));
    return this.#queue;
  }

  #countAwaited(change: number): void {
    this.#awaitedCount += change;
    this.state.change({ isLoading: this.#awaitedCount > 0 });
  }

  async #visit(target: string): Promise<void> {
    await this.#list(target);
    const { path, history, historyIndex } = this.state.get();
    if (history[historyIndex] === path) return;
    this.state.change({
      history: [...history.slice(0, historyIndex + 1), path],
      historyIndex: historyIndex + 1,
    });
  }

  async #list(target: string): Promise<void> {
    const entries = await this.session.changeDirectory(target);
    this.state.change({
      entries,
      path: this.session.currentPath,
      hasParentDirectory: !this.session.isAtRoot,
    });
  }
}
