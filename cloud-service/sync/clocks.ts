import type { CloudDatabase } from "../database.ts";

export const toSeconds = (time: number) => Math.floor(time / 1000);

/**
 * Times on the wire are whole seconds, so records go by a clock that never goes back and moves on with every write:
 * what was written after an answer is never older than the answer's `now`. Teammates share one; everybody else has
 * their own.
 */
export class Clocks {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  now(accountId: number): number {
    return this.#read(accountId).time;
  }

  /** Advances the clock and returns the time of a write. */
  tick(accountId: number): number {
    const { time, teamId } = this.#read(accountId);
    if (teamId) this.#database.run("UPDATE teams SET clock = ? WHERE id = ?", time + 1, teamId);
    else this.#database.run("UPDATE accounts SET clock = ? WHERE id = ?", time + 1, accountId);
    return time;
  }

  /** For somebody who joins or leaves: both clocks take the later time. */
  align(accountId: number, teamId: number): void {
    const { later } = this.#database.get(
      "SELECT max(accounts.clock, teams.clock) AS later FROM accounts, teams WHERE accounts.id = ? AND teams.id = ?",
      ...[accountId, teamId],
    )!;
    this.#database.run("UPDATE accounts SET clock = ? WHERE id = ?", later, accountId);
    this.#database.run("UPDATE teams SET clock = ? WHERE id = ?", later, teamId);
  }

  #read(accountId: number): { time: number; teamId: number | null } {
    const { clock, team_id } = this.#database.get(
      `SELECT coalesce(teams.clock, accounts.clock) AS clock, team_id FROM accounts
       LEFT JOIN team_members ON account_id = accounts.id LEFT JOIN teams ON teams.id = team_id WHERE accounts.id = ?`,
      accountId,
    )!;
    return { time: Math.max(clock, toSeconds(Date.now())), teamId: team_id };
  }
}
