import { failureOf } from "#shared/failure.ts";
import type { FileAttributes } from "#shared/files/file-entry.ts";

/** An operation that the server has refused; `status` is SFTP's own code. */
export class SftpError extends Error {
  override name = "SftpError";
  status: number;

  constructor(status: number, text?: string) {
    super(statusTexts[status] ?? (text || "Failure"));
    this.status = status;
  }
}

const statusTexts: Record<number, string> = {
  1: "End of file",
  2: "No such file",
  3: "Permission denied",
  4: "Failure",
  5: "Bad message",
  6: "No connection",
  7: "Connection lost",
  8: "Operation unsupported",
};
export const END_OF_FILE = 1;
export const NO_SUCH_FILE = 2;
export const PERMISSION_DENIED = 3;
export const FAILURE = 4;
export const NO_CONNECTION = 6;
export const CONNECTION_LOST = 7;
export const UNSUPPORTED = 8;

export interface SftpEntry {
  filename: string;
  /** The entry as the server's `ls -l` would show it. */
  longname: string;
  attrs: FileAttributes;
}

type Answer<Value> = (error: Error | null | undefined, value: Value) => void;

/** Turns one of the package's callbacks into a promise, and its error into an `SftpError`. */
export function sftpAnswer<Value = void>(ask: (answer: Answer<Value>) => void): Promise<Value> {
  return new Promise((resolve, reject) => {
    ask((error, value) => {
      if (!error) return resolve(value);
      const { code } = failureOf(error);
      reject(new SftpError(typeof code === "number" ? code : CONNECTION_LOST));
    });
  });
}

/** A server may leave out any attribute. */
export function attributesOf({
  mode = 0,
  uid = 0,
  gid = 0,
  size = 0,
  atime = 0,
  mtime = 0,
}: Partial<FileAttributes>): FileAttributes {
  return { mode, uid, gid, size, atime, mtime };
}
