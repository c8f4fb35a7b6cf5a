import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/**
 * Makes every write to a table fail, as on a full disk. The program must not be running: it locks its database. With
 * `condition`, writes fail only while another table has that many rows, so a test can switch the fault from inside.
 */
export function refuseWrites(
  userDataPath: string,
  table: string,
  condition?: { table: string; rows: number },
): void {
  using database = new DatabaseSync(join(userDataPath, "store", "records.sqlite"));
  const fullNameOf = (name: string) =>
    database.prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE ?").get(`%.${name}`)!
      .name;
  const when = condition
    ? `WHEN (SELECT count(*) FROM "${fullNameOf(condition.table)}") = ${condition.rows}`
    : "";
  for (const change of ["INSERT", "UPDATE"]) {
    database.exec(`CREATE TRIGGER refuse_${change} BEFORE ${change} ON "${fullNameOf(table)}" ${when}
      BEGIN SELECT RAISE(FAIL, 'disk full'); END`);
  }
}
