/*
 * Turns the folder part of a typed path into suggestions for the entries in that folder. `follow`
 * and changes of the working directory both lead to one resolved directory, and a new listing
 * starts only when that directory differs from the current one. A listing reports through
 * `onPaths`, unless another has taken its place before it ends.
 */
import { Subject } from "#shared/event-stream.ts";
import type { ListedEntry } from "#shared/service-protocol/listed-entry.ts";
import { hasControlCharacter } from "#shared/terminal/control-characters.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import type { AutocompleteSuggestion } from "../suggestions/suggestion.ts";
import { getListingCommand, parseListing } from "./remote-listing.ts";

/**
 * A listing goes from "idle" through "loading", if it is slow, to "completed". A failed one also
 * completes, without items.
 */
export interface PathResult {
  status: "idle" | "loading" | "completed";
  items: AutocompleteSuggestion[];
}

export type ListLocalFolder = (path: string) => Promise<ListedEntry[]>;

const LOADING_DELAY_MS = 300;

/** Lists the folder in which the user is completing a path, on the host or on this machine. */
export class RemotePathsFetcher {
  readonly onPaths = new Subject<PathResult>();
  readonly #mediator: TerminalMediator;
  readonly #listLocalFolder: ListLocalFolder;
  readonly #disposables = new DisposableStore();
  #workingDirectory: string | undefined;
  /**
   * Kept so that a relative folder can be resolved again when the working directory changes.
   */
  #typedFolder: string | undefined;
  /** The listing whose result is wanted. */
  #listing: { directory: string; loadingTimer: ReturnType<typeof setTimeout> } | undefined;

  constructor(mediator: TerminalMediator, listLocalFolder: ListLocalFolder) {
    this.#mediator = mediator;
    this.#listLocalFolder = listLocalFolder;
    this.#disposables
      .add(() => this.#abandon())
      .add(
        mediator.terminalApi.onCwdChange.subscribe((directory) => {
          this.#workingDirectory = directory;
          this.follow(this.#typedFolder);
        }),
      );
  }

  /** Takes the folder as it was typed, or nothing while no path is being completed. */
  follow(typedFolder: string | undefined): void {
    this.#typedFolder = typedFolder;
    const directory = resolveFolder(typedFolder, this.#workingDirectory);
    // A finished listing stays in `#listing`, so further typing within the same folder neither
    // lists it again nor reports anything. The same holds while there is still no folder.
    if (directory === this.#listing?.directory) return;
    this.#abandon();
    if (directory === undefined) this.onPaths.emit({ status: "completed", items: [] });
    else void this.#fetch(directory);
  }

  dispose(): void {
    this.#disposables.dispose();
  }

  #abandon(): void {
    clearTimeout(this.#listing?.loadingTimer);
    this.#listing = undefined;
  }

  async #fetch(directory: string): Promise<void> {
    const loadingTimer = setTimeout(
      () => this.onPaths.emit({ status: "loading", items: [] }),
      LOADING_DELAY_MS,
    );
    // A new object for each call: comparing it after the wait detects a replaced listing even if
    // the user has left a folder and come back to it.
    const listing = { directory, loadingTimer };
    this.#listing = listing;
    this.onPaths.emit({ status: "idle", items: [] });
    const entries = await this.#list(directory);
    if (this.#listing !== listing) return;
    clearTimeout(loadingTimer);
    this.onPaths.emit({ status: "completed", items: entries.filter(isTypeable).map(toSuggestion) });
  }

  async #list(directory: string): Promise<ListedEntry[]> {
    if (this.#mediator.currentConnection?.protocol === "local")
      return this.#listLocalFolder(directory).catch(() => []);
    const { result, hasFollowingPendingExecutions } = await this.#mediator.execInBackground({
      command: getListingCommand(directory),
      kind: "paths",
    });
    // Output is not used if other executions are still pending behind this one.
    return result.success && !hasFollowingPendingExecutions ? parseListing(result.output) : [];
  }
}

/**
 * With "/home" as working directory, "src/" becomes "/home/src/" and "" becomes "/home/", while
 * "/etc/" and "~/a/" stay as typed. Control characters are refused because the listing command
 * must not contain them. A relative folder needs a known, absolute working directory.
 */
function resolveFolder(typed: string | undefined, workingDirectory: string | undefined): string | undefined {
  if (typed === undefined || hasControlCharacter(typed)) return undefined;
  if (/^~?\//.test(typed)) return typed;
  return workingDirectory?.startsWith("/") ? `${workingDirectory}/${typed}` : undefined;
}

/** A name whose bytes could not be decoded would not name its file when it is typed. */
const isTypeable = ({ name }: ListedEntry) => !hasControlCharacter(name) && !name.includes("\ufffd");

const toSuggestion = ({ name, kind }: ListedEntry): AutocompleteSuggestion => ({
  type: kind,
  name: kind === "folder" ? `${name}/` : name,
  insertionMode: "append",
});
