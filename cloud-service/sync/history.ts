import type { AnswerOf, BodyOf } from "#shared/cloud/operations.ts";
import type { Session, Sessions } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";

/** The encrypted connection histories of all accounts. A revision counts the exchanges that have changed one. */
export class History {
  readonly #database: CloudDatabase;
  readonly #sessions: Sessions;

  constructor(database: CloudDatabase, sessions: Sessions) {
    this.#database = database;
    this.#sessions = sessions;
  }

  sync(session: Session, body: BodyOf<"syncHistory">): AnswerOf<"syncHistory"> {
    const { account, deviceId } = session;
    return this.#database.transaction(() => {
      const { revision } = this.#database.get(
        "UPDATE accounts SET history_revision = history_revision + 1 WHERE id = ? RETURNING history_revision AS revision",
        account.id,
      )!;
      for (const { id, local_id, ...item } of body.historyconnection_set) {
        const values = [item.host ?? null, revision, JSON.stringify(item)];
        const isKnown =
          id &&
          this.#database.run(
            "UPDATE history SET host = ?, revision = ?, body = ? WHERE id = ? AND account_id = ? AND body IS NOT NULL",
            ...[...values, id, account.id],
          );
        // An item whose response was lost is sent again and must not be stored twice.
        if (!isKnown) {
          this.#database.run(
            `INSERT INTO history (account_id, device_id, local_id, timestamp, host, revision, body)
             VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET revision = excluded.revision`,
            ...[account.id, deviceId, local_id ?? null, item.timestamp, ...values],
          );
        }
      }
      for (const id of body.delete_historyconnection_set) {
        this.#database.run(
          "UPDATE history SET revision = ?, body = NULL WHERE id = ? AND account_id = ?",
          ...[revision, id, account.id],
        );
      }
      return this.#answer(session, typeof body.revision === "number" ? body.revision : 0, revision);
    });
  }

  #answer(session: Session, since: number, revision: number): AnswerOf<"syncHistory"> {
    const { account, deviceId } = session;
    const devices = this.#sessions.listDevices(session);
    const rows = this.#database.all(
      "SELECT id, device_id, local_id, body FROM history WHERE account_id = ? AND revision > ?",
      account.id,
      since,
    );
    const items = rows
      .filter(({ body }) => body !== null)
      .map(({ id, device_id, local_id, body }) => ({
        ...JSON.parse(body),
        id,
        // Local ids are only meaningful to the device that sent the item.
        ...(device_id === deviceId && { local_id }),
        device: devices.find((device) => device.id === device_id) ?? { id: device_id },
      }));
    const hosts = this.#database.all(
      `SELECT host, max(timestamp) AS last_interacted_at FROM history WHERE account_id = ? AND body IS NOT NULL AND host IN
       (SELECT host FROM history WHERE account_id = ? AND revision > ?) GROUP BY host`,
      ...[account.id, account.id, since],
    );
    return {
      historyconnection_set: items,
      hostinteraction_set: hosts.map(({ host, last_interacted_at }) => ({ host, last_interacted_at })),
      deleted_historyconnection_set: rows.filter(({ body }) => body === null).map(({ id }) => id),
      log_set: [],
      deleted_log_set: [],
      device_set: devices,
      revision,
    };
  }
}
