import type { DatabaseSync } from "node:sqlite";

/** Tells the database of an older version from one of today's. */
export const hasColumn = (connection: DatabaseSync, table: string, column: string): boolean =>
  Boolean(connection.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = ?").get(table, column));
