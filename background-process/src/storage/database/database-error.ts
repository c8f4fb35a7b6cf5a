/** The file cannot be used as it is. It stays untouched: what is left in it may still be saved. */
export class DatabaseError extends Error {
  override name = "DatabaseError";

  constructor(path: string, reason: string, cause?: unknown) {
    super(`The database ${path} cannot be used: ${reason}`, { cause });
  }
}
