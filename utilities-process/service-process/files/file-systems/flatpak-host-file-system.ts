import { posix } from "node:path";
import type { FileSystemClient } from "./file-system-client.ts";
import { LocalFileSystem } from "./local-file-system.ts";

/** The machine's disk from inside the Flatpak sandbox, which mounts it under a prefix that the user never sees. */
export class FlatpakHostFileSystem implements FileSystemClient {
  #local = new LocalFileSystem();
  #prefix: string;

  constructor(prefix = "/run/host/root") {
    this.#prefix = prefix;
  }

  end() {}

  async realpath(path: string) {
    return this.#unmap(await this.#hidePrefix(this.#local.realpath(this.#map(path))));
  }

  readdir(path: string) {
    return this.#hidePrefix(this.#local.readdir(this.#map(path)));
  }

  readdirTransfer(path: string) {
    return this.#hidePrefix(this.#local.readdirTransfer(this.#map(path)));
  }

  getAttrs(path: string, options?: { followsLinks: boolean }) {
    return this.#hidePrefix(this.#local.getAttrs(this.#map(path), options));
  }

  symlink(linkPath: string, targetPath: string) {
    const target = posix.isAbsolute(targetPath) ? this.#map(targetPath) : targetPath;
    return this.#hidePrefix(this.#local.symlink(this.#map(linkPath), target));
  }

  async readlink(path: string) {
    return this.#unmap(await this.#hidePrefix(this.#local.readlink(this.#map(path))));
  }

  findLink() {
    return this.#local.findLink();
  }

  rmdir(path: string) {
    return this.#hidePrefix(this.#local.rmdir(this.#map(path)));
  }

  rename(oldPath: string, newPath: string) {
    return this.#hidePrefix(this.#local.rename(this.#map(oldPath), this.#map(newPath)));
  }

  renameOver(oldPath: string, newPath: string) {
    return this.#hidePrefix(this.#local.renameOver(this.#map(oldPath), this.#map(newPath)));
  }

  exchange(...paths: [path: string, asidePath: string, replacementPath: string]) {
    const [path, asidePath, replacementPath] = paths.map((path) => this.#map(path)) as typeof paths;
    return this.#hidePrefix(this.#local.exchange(path, asidePath, replacementPath));
  }

  unlink(path: string) {
    return this.#hidePrefix(this.#local.unlink(this.#map(path)));
  }

  mkdir(path: string, mode?: number) {
    return this.#hidePrefix(this.#local.mkdir(this.#map(path), mode));
  }

  chmod(path: string, mode: number) {
    return this.#hidePrefix(this.#local.chmod(this.#map(path), mode));
  }

  chown(path: string, uid: number, gid: number) {
    return this.#hidePrefix(this.#local.chown(this.#map(path), uid, gid));
  }

  copyAccessList(fromPath: string, toPath: string) {
    return this.#hidePrefix(this.#local.copyAccessList(this.#map(fromPath), this.#map(toPath)));
  }

  getFreeBytes(path: string) {
    return this.#hidePrefix(this.#local.getFreeBytes(this.#map(path)));
  }

  // Only opening names the path: a failed read or write does not.
  createReadStream(path: string, expectedSize: number) {
    return this.#hidePrefix(this.#local.createReadStream(this.#map(path), expectedSize));
  }

  createWriteStream(path: string, options: { mode: number }) {
    return this.#hidePrefix(this.#local.createWriteStream(this.#map(path), options));
  }

  overwriteInPlace(path: string) {
    return this.#hidePrefix(this.#local.overwriteInPlace(this.#map(path)));
  }

  #isMapped(path: string): boolean {
    return `${path}/`.startsWith(`${this.#prefix}/`);
  }

  #map(path: string): string {
    const absolute = posix.resolve(path);
    return this.#isMapped(absolute) ? absolute : this.#prefix + absolute;
  }

  #unmap(path: string): string {
    return this.#isMapped(path) ? path.slice(this.#prefix.length) || "/" : path;
  }

  #hidePrefix<Value>(work: Promise<Value>): Promise<Value> {
    return work.catch((error: Error) => {
      error.message = error.message.replaceAll(this.#prefix, "");
      throw error;
    });
  }
}
