import { posix, win32 } from "node:path";

const DRIVE_PATH = /^[a-z]:($|[/\\])/i;

/**
 * A folder of a session, with "/" between its segments. Backslashes and drive letters mean something only on the
 * local disk of Windows: everywhere else they are ordinary characters of a name.
 */
export class SessionPath {
  readonly path: string;
  readonly isWindows: boolean;

  constructor(path: string, { isWindows = false } = {}) {
    this.isWindows = isWindows;
    this.path = this.#normalize(path);
  }

  join(path: string): string {
    return this.#normalize(this.isAbsolute(path) ? path : `${this.path.replace(/\/$/, "")}/${path}`);
  }

  at(path: string): SessionPath {
    return new SessionPath(this.join(path), this);
  }

  isAbsolute(path: string): boolean {
    return path.startsWith("/") || (this.isWindows && (path.startsWith("\\") || DRIVE_PATH.test(path)));
  }

  isRoot(): boolean {
    return this.path === "/" || this.path === ".";
  }

  /** Whether a name, joined to this folder, stays one entry of it. Nothing can be put into the list of drives. */
  isPlainName(name: string): boolean {
    if (this.isWindows && (this.path === "/" || /[\\:]/.test(name))) return false;
    return !/^\.{0,2}$|[/\0]/.test(name);
  }

  /** A slash at the end stays only on a root: "C:" alone would mean the drive's current folder. */
  #normalize(path: string): string {
    if (!this.isWindows) return posix.normalize(path).replace(/(?<=.)\/$/s, "");
    return win32
      .normalize(DRIVE_PATH.test(path) ? `${path}/` : path)
      .replaceAll("\\", "/")
      .replace(/(?<=[^:])\/$/, "");
  }
}
