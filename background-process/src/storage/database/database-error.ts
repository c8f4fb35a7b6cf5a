/** The database file is unusable. It is left untouched, so that its data may still be recovered. */
export class DatabaseError extends Error {
  override name = "DatabaseError";

  constructor(path: string, reason: string, cause?: unknown) {
    super(`The database ${path} cannot be used: ${reason}`, { cause });
  }
}
