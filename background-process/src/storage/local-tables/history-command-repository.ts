import { logger } from "#shared/logger/logger.ts";
import { HistoryCommand, type HistoryCommandFields } from "#shared/records/history-command.ts";
import { attempt } from "#shared/result.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database } from "../database/database.ts";
import { SealedLocalRepository } from "./local-repository.ts";

export const MOST_HISTORY_COMMANDS = 10_000;

interface CommandRow extends Pick<HistoryCommandFields, "script" | "rating" | "completed_at" | "exit_code"> {
  local_id?: number;
}

/** An imported command has no time, so it counts as older than every command that was run. */
const leastRecentFirst = (a: CommandRow, b: CommandRow) =>
  (a.completed_at?.getTime() ?? 0) - (b.completed_at?.getTime() ?? 0) || a.local_id! - b.local_id!;

/** The commands that the user has run or imported on this device: one row for each script. They are never synced. */
export class HistoryCommandRepository extends SealedLocalRepository<CommandRow> {
  /** The decrypted rows by script, because an encrypted script cannot be looked up. */
  #rows: Map<string, CommandRow> | undefined;

  constructor(database: Database) {
    super(database, "historyCommands", [{ version: 1, tables: { historyCommands: "++local_id" } }]);
  }

  override async init(): Promise<void> {
    this.#rows = undefined;
    await super.init();
  }

  list(): HistoryCommand[] {
    return Array.from(this.#read().values(), (row) => new HistoryCommand(row));
  }

  /** A command with a completion time was run, and raises its row's rating. One without only adds a missing row. */
  record(commands: readonly HistoryCommandFields[]): { changed: HistoryCommand[]; removed: number[] } {
    const rows = this.#read();
    return this.database.transaction(() => {
      this.database.onRollback(() => {
        this.#rows = undefined;
      });
      const changed = new Map<string, CommandRow>();
      for (const { script, rating, completed_at, exit_code } of commands) {
        const known = rows.get(script);
        if (known && !completed_at) continue;
        const row = { ...known, script, rating: known ? known.rating + 1 : rating, completed_at, exit_code };
        row.local_id = this.table.put(this.seal(row, this.cryptor)).local_id;
        rows.set(script, row);
        changed.set(script, row);
      }

      const excess = rows.size - MOST_HISTORY_COMMANDS;
      const dropped = excess > 0 ? [...rows.values()].sort(leastRecentFirst).slice(0, excess) : [];
      for (const { script } of dropped) {
        rows.delete(script);
        changed.delete(script);
      }
      const removed = dropped.map(({ local_id }) => local_id!);
      this.table.delete(removed);
      return { changed: Array.from(changed.values(), (row) => new HistoryCommand(row)), removed };
    });
  }

  override async deleteAll(): Promise<void> {
    this.#rows = undefined;
    await super.deleteAll();
  }

  #read(): Map<string, CommandRow> {
    if (this.#rows) return this.#rows;
    const { cryptor } = this;
    const opened = this.table.getAll().map((row) => attempt(() => this.open(row, cryptor)));
    const rows = opened.flatMap((outcome) => (outcome.ok ? outcome.value : []));
    // A damaged row must not keep the program from starting.
    if (rows.length < opened.length) logger.exception("Some history commands cannot be decrypted");
    this.#rows = new Map(rows.map((row) => [row.script, row]));
    return this.#rows;
  }

  protected override seal(row: CommandRow, cryptor: Cryptor): CommandRow {
    return { ...row, script: textOrThrow(cryptor.encrypt(row.script)) };
  }

  protected override open(row: CommandRow, cryptor: Cryptor): CommandRow {
    return { ...row, script: textOrThrow(cryptor.decrypt(row.script)) };
  }
}

function textOrThrow(outcome: string | Error): string {
  if (typeof outcome !== "string") throw outcome;
  return outcome;
}
