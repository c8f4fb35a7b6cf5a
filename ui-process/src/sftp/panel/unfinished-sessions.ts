import type { FileSession } from "#shared/files/file-session.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import type { TransferDescription } from "#shared/files/files-module.ts";
import type { Host } from "#shared/records/host.ts";
import type { FolderBrowser } from "./folder-browser.ts";

interface Unfinished {
  host: Host | "localhost";
  browser: FolderBrowser;
  isLost: boolean;
}

/**
 * The sessions that panels have left in the middle of a copy or a change. Each stays open until that is over. If its
 * connection is lost, the next panel that connects to the same host goes on in it, so that its copies can be retried.
 */
export class UnfinishedSessions {
  #all = new Set<Unfinished>();
  #isCopying: (sessionId: string) => boolean;

  constructor(isCopying: (sessionId: string) => boolean) {
    this.#isCopying = isCopying;
  }

  get areChanging(): boolean {
    return [...this.#all].some(({ browser }) => browser.isChanging);
  }

  has(session: FileSession): boolean {
    return [...this.#all].some(({ browser }) => browser.session === session);
  }

  isCopying({ sessionId }: FileSession): boolean {
    return this.#isCopying(sessionId);
  }

  /** A deletion that stopped halfway would go unnoticed. */
  leave(host: Unfinished["host"], browser: FolderBrowser): void {
    const unfinished: Unfinished = { host, browser, isLost: false };
    this.#all.add(unfinished);
    // A session on this computer ends only with its service host, which would keep the panel's files until then.
    if (host !== "localhost") {
      void browser.session.finished.then(() => {
        unfinished.isLost = true;
      });
    }
    void browser.changed.then(() => this.closeUnused());
  }

  /** Call this whenever a copy may have ended. */
  closeUnused(): void {
    for (const unfinished of this.#all) {
      const { browser } = unfinished;
      if (browser.isChanging || this.isCopying(browser.session)) continue;
      this.#all.delete(unfinished);
      browser.session.close();
    }
  }

  closeAll(): void {
    for (const { browser } of this.#all) browser.session.close();
    this.#all.clear();
  }

  /** Gives a lost session of this host, for a panel that connects to it again. */
  take({ local_id }: Host, files: FilesClient): FolderBrowser | undefined {
    const found = [...this.#all].find(
      ({ host, browser, isLost }) =>
        isLost && browser.files === files && host !== "localhost" && host.local_id === local_id,
    );
    if (found) this.#all.delete(found);
    return found?.browser;
  }

  /** The host without whose connection this copy cannot go on. */
  lostHostOf({ source, destination }: TransferDescription): Host | undefined {
    const ids = [source.sessionId, destination.sessionId];
    const lost = [...this.#all].find(
      ({ isLost, browser }) => isLost && !browser.files.isClosed && ids.includes(browser.session.sessionId),
    );
    return lost?.host === "localhost" ? undefined : lost?.host;
  }
}
