import { type FileAttributes, isDirectory, isSymbolicLink } from "#shared/files/file-entry.ts";
import { LOCAL_SESSION_ID } from "#shared/files/files-module.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { isForbidden } from "../failure-reasons.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { type CopyParts, FileCopier } from "./file-copier.ts";
import { inTheWay, PlaceTaker } from "./place-taker.ts";
import type { Placed } from "./placed.ts";

/** Makes the folders, links and files of one copy, each by itself. */
export class DestinationWriter {
  #source: SftpSession;
  #destination: SftpSession;
  #places: PlaceTaker;
  #files: FileCopier;
  /** The items that are to replace others, by name, with the name under which each grows. */
  #replacing = new Map<string, string>();
  /** Whether a folder may take the place of another. Asked before the first one is made. */
  #canReplace: Promise<boolean> | undefined;

  constructor(parts: CopyParts) {
    this.#source = parts.source;
    this.#destination = parts.destination;
    this.#places = new PlaceTaker(parts.destination);
    this.#files = new FileCopier(parts, this.#places);
  }

  get overwriting(): ReadonlySet<Placed> {
    return this.#files.overwriting;
  }

  /** From now on the top-level item of this name, with all below it, grows elsewhere until `replaceOld`. */
  growElsewhere(name: string): void {
    this.#replacing.set(name, temporaryName());
  }

  async replaceOld(name: string): Promise<void> {
    const path = this.#destination.fullPath(name);
    await this.#places.refuseTaken(path);
    await this.#places.placeAny(this.#grownPath(name), path);
    this.#places.take(path);
  }

  /**
   * The old item stays, and `removeLeftovers` removes what has been made to replace it. False if that has its place
   * already, and only the old item could not be removed.
   */
  giveUpReplacing(name: string): boolean {
    const made = this.#grownPath(name);
    this.#places.markAsLeftover(made);
    return !this.#places.hasPlaced(made);
  }

  /**
   * Servers answer most refusals with the same "Failure", so only a look tells whether the folder is there. A link to a
   * folder will do for files of this machine. A host may have planted it with an earlier copy.
   */
  async makeFolder(folder: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#pathOf(folder);
    if (this.#replacing.has(folder.destination)) {
      this.#canReplace ??= this.#places.canRename("rename");
      if (!(await this.#canReplace)) throw new Error("The server does not let folders be replaced");
    }
    const followsLinks = this.#source.sessionId === LOCAL_SESSION_ID;
    await client.mkdir(path, modeOfCopy(folder.source.origin.attrs)).catch(async (error) => {
      let attrs = await this.#findInTheWay(path);
      if (followsLinks && attrs && isSymbolicLink(attrs)) {
        attrs = await this.#findInTheWay(path, { followsLinks });
      }
      if (!attrs) throw error;
      if (!isDirectory(attrs)) throw inTheWay(attrs);
    });
  }

  /** Replaces another link, but nothing else. */
  async makeLink(link: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#pathOf(link);
    const target = link.source.targetPath!;
    const make = () => client.symlink(path, target, this.#destination.fullPath(link.destination));
    await this.#places.refuseTaken(path);
    await make().catch(async (error) => {
      const old = await this.#findInTheWay(path);
      // Some hosts let nobody make links.
      if (!old || isForbidden(error)) throw error;
      if (!isSymbolicLink(old)) throw inTheWay(old);
      if ((await client.readlink(path, old.size)) === target) return;
      if (!link.mayExist) throw inTheWay(old);
      await this.#places.replaceLink(path, old, make);
    });
    this.#places.take(path);
  }

  async copyFile(file: Placed, onBlock: (bytes: number) => void): Promise<void> {
    await this.#files.copy(file, this.#pathOf(file), onBlock);
  }

  /** Removes what failed copies have left, as far as that is possible now. Called when no file is being written. */
  removeLeftovers(): Promise<void> {
    return this.#places.clearAll();
  }

  /** What has kept something from being made. The first refusal says more than a second one, but not than a lost line. */
  #findInTheWay(path: string, options?: { followsLinks: boolean }): Promise<FileAttributes | undefined> {
    return this.#destination.client.getAttrs(path, options).catch((error) => {
      if (isConnectionLost(error)) throw error;
      return undefined;
    });
  }

  #grownPath(name: string): string {
    return this.#destination.fullPath(this.#replacing.get(name)!);
  }

  #pathOf({ source, destination }: Placed): string {
    // Such a name could lead out of the destination, so nothing at all is made for it.
    if (source.refusal) throw new Error(source.refusal);
    const [name] = destination.split("/", 1) as [string];
    const grown = this.#replacing.get(name) ?? name;
    return this.#destination.fullPath(grown + destination.slice(name.length));
  }
}

/** Whom a folder is closed to, its copy is closed to as well: the files in it can be open to everybody. */
function modeOfCopy({ mode }: FileAttributes): number {
  // Nobody could enter it: the system, such as Windows, has no such rights.
  if ((mode & 0o111) === 0) return 0o777;
  return 0o700 | (mode & 0o010 && 0o070) | (mode & 0o001 && 0o007);
}
