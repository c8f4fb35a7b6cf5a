import { mkdirSync, readdirSync, rmSync } from "node:fs";
import { open, rm } from "node:fs/promises";
import { join } from "node:path";
import type { LogPart } from "#shared/cloud/logs.ts";
import { measure, readInPieces } from "#shared/node/read-in-pieces.ts";
import type { CloudDatabase } from "../database.ts";
import { Refused } from "../web/refused.ts";

export interface StoredPart extends LogPart {
  file: string;
}

/** The bytes of all logs: a file for each part, under a name that is drawn here. No part is ever held whole. */
export class LogParts {
  readonly #database: CloudDatabase;
  readonly #folder: string;

  constructor(database: CloudDatabase, folder: string) {
    this.#database = database;
    this.#folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  list(logId: number): StoredPart[] {
    return this.#database.all(
      "SELECT part_number, size, checksum, file FROM log_parts WHERE log_id = ? ORDER BY part_number",
      logId,
    ) as StoredPart[];
  }

  /** Stores the bytes if they are those described, and if `isWanted` still holds once they are on disk. */
  async put(
    logId: number,
    part: LogPart,
    bytes: AsyncIterable<Buffer>,
    isWanted: () => boolean,
  ): Promise<void> {
    const file = crypto.randomUUID();
    const path = join(this.#folder, file);
    let isKept = false;
    try {
      await receive(path, part, bytes);
      isKept = this.#database.transaction(() => {
        if (!isWanted()) return false;
        const key = [logId, part.part_number];
        this.#database.run("DELETE FROM log_parts WHERE log_id = ? AND part_number = ?", ...key);
        this.#database.run(
          "INSERT INTO log_parts VALUES (?, ?, ?, ?, ?)",
          ...[...key, part.size, part.checksum, file],
        );
        return true;
      });
    } finally {
      if (!isKept) await rm(path, { force: true });
    }
  }

  /** A piece is only valid until the next one is asked for. */
  read(parts: readonly StoredPart[]): AsyncGenerator<Buffer> {
    return readInPieces(parts.map(({ file }) => join(this.#folder, file)));
  }

  /** A new file's name only survives a power cut once its folder has been written too. */
  async flush(): Promise<void> {
    if (process.platform === "win32") return;
    await using folder = await open(this.#folder);
    await folder.sync();
  }

  /** Removes the files of the parts whose rows are gone. */
  removeDiscarded(): void {
    const discarded = this.#database.all("SELECT file FROM discarded_log_files");
    if (discarded.length === 0) return;
    for (const { file } of discarded) rmSync(join(this.#folder, file), { force: true });
    this.#database.run("DELETE FROM discarded_log_files");
  }

  /** Removes what a killed service was still receiving. Call it before the first request. */
  removeStrays(): void {
    const known = new Set(this.#database.all("SELECT file FROM log_parts").map(({ file }) => file));
    for (const file of readdirSync(this.#folder)) {
      if (!known.has(file)) rmSync(join(this.#folder, file), { force: true, recursive: true });
    }
  }
}

const unfitBytes = () => new Refused(400, "The bytes do not fit the part's size and checksum.");

async function receive(path: string, part: LogPart, bytes: AsyncIterable<Buffer>): Promise<void> {
  await using file = await open(path, "wx", 0o600);
  let room = part.size;
  const { size, checksum } = await measure(bytes, (piece) => {
    room -= piece.length;
    if (room < 0) throw unfitBytes();
    return file.writeFile(piece);
  });
  if (size !== part.size || checksum !== part.checksum) throw unfitBytes();
  await file.datasync();
}
