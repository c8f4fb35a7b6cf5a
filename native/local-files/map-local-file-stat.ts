import type { Stats } from "node:fs";

/** Attributes of a file as the file manager knows them, wherever the file lies. */
export interface LocalFileAttributes {
  mode: number;
  uid: number;
  gid: number;
  size: number;
  /** In seconds, with their fraction. */
  atime: number;
  mtime: number;
  isDirectory(): boolean;
  isSymbolicLink(): boolean;
}

export function mapLocalFileStat(stats: Stats): LocalFileAttributes {
  const { mode, uid, gid, size, atimeMs, mtimeMs } = stats;
  const isDirectory = stats.isDirectory();
  const isSymbolicLink = stats.isSymbolicLink();
  return {
    mode,
    uid,
    gid,
    size,
    atime: atimeMs / 1000,
    mtime: mtimeMs / 1000,
    isDirectory: () => isDirectory,
    isSymbolicLink: () => isSymbolicLink,
  };
}
