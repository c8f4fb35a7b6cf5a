import type { TransferEntry } from "#shared/files/file-entry.ts";
import type { RequestTransfer, TransferAnswer, TransferBehavior } from "#shared/files/transfer.ts";
import { foldPath } from "./placed.ts";

export interface ResolvedName {
  behavior: TransferBehavior;
  /** With "duplicate". */
  newName?: string;
  /** The name exists at the destination. */
  clashes: boolean;
}

const foldNames = (entries: TransferEntry[]) => new Set(entries.map(({ filename }) => foldPath(filename)));

/** Asks the user about each item of one copy whose name, or one that the destination may take for it, exists there. */
export class DuplicateNameResolver {
  #requestTransfer: RequestTransfer;
  #itemFilenames: Set<string>;
  #destinationFilenames: Set<string>;
  #destinationFolders: Set<string>;
  /** The items that have been checked, and will arrive under their own names without a question. */
  #arrivingFilenames = new Set<string>();
  #remainingClashes: number;
  #forAllFiles?: TransferAnswer;
  /** Also for files that would take the place of a folder. */
  #forAllFolders?: TransferAnswer;

  constructor(items: TransferEntry[], destinationEntries: TransferEntry[], requestTransfer: RequestTransfer) {
    this.#requestTransfer = requestTransfer;
    this.#itemFilenames = foldNames(items);
    this.#destinationFilenames = foldNames(destinationEntries);
    this.#destinationFolders = foldNames(destinationEntries.filter(({ isDirectory }) => isDirectory));
    this.#remainingClashes = this.#itemFilenames.intersection(this.#destinationFilenames).size;
  }

  /** Called once for each item, in order. */
  async checkTransfer({ filename, isDirectory }: TransferEntry): Promise<ResolvedName> {
    if (!this.#destinationFilenames.has(foldPath(filename))) {
      this.#arrivingFilenames.add(foldPath(filename));
      return { behavior: "merge", clashes: false };
    }
    const meetsFolder = isDirectory || this.#destinationFolders.has(foldPath(filename));
    const { behavior } =
      (meetsFolder ? this.#forAllFolders : this.#forAllFiles) ?? (await this.#ask(filename, isDirectory));
    this.#remainingClashes--;
    if (behavior !== "duplicate") return { behavior, clashes: true };
    const newName = this.generateNewName(filename);
    this.#destinationFilenames.add(foldPath(newName));
    if (this.#itemFilenames.has(foldPath(newName))) this.#remainingClashes++;
    return { behavior, newName, clashes: true };
  }

  async #ask(filename: string, isDirectory: boolean): Promise<TransferAnswer> {
    const isSingle = this.#remainingClashes === 1;
    const answer = await this.#requestTransfer({ text: filename, isSingle, isDirectory });
    if (!answer.forAll) return answer;
    this.#forAllFiles ??= answer;
    // Who has all files replaced has not said that folders may go, with what is only in them.
    if (isDirectory || answer.behavior !== "replace") this.#forAllFolders = answer;
    return answer;
  }

  /** A hidden name stays hidden. */
  generateNewName(name: string): string {
    const newName = name.replace(/^\.?/, "$&Copy of ");
    const isTaken = [this.#destinationFilenames, this.#arrivingFilenames].some((names) =>
      names.has(foldPath(newName)),
    );
    return isTaken ? this.generateNewName(newName) : newName;
  }
}
