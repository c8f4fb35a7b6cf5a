import { join } from "node:path";
import type { Dispose } from "#shared/dispose.ts";
import { localVersionOf } from "#shared/node/opened-file-origins.ts";
import { watchFolder } from "#shared/node/watch-folder.ts";

/** Tells when an application has saved something that the host does not have. */
export class OpenedFileWatcher {
  #path: string;
  #onChange: () => void;
  readonly close: Dispose;
  #reported: string | undefined;

  /** The folder is watched, since many editors save by renaming a new file into place. */
  constructor(directory: string, fileName: string, onChange: () => void) {
    this.#path = join(directory, fileName);
    this.#onChange = onChange;
    this.#reported = this.version;
    this.close = watchFolder(directory, () => this.#reportChange());
  }

  get version(): string | undefined {
    return localVersionOf(this.#path);
  }

  /** The host has this version. A later save is reported again, also if it was reported before. */
  markSent(version: string | undefined): void {
    this.#reported = version;
    this.#reportChange();
  }

  #reportChange(): void {
    const { version } = this;
    if (version === undefined || version === this.#reported) return;
    this.#reported = version;
    this.#onChange();
  }
}
