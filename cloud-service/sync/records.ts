import type { z } from "zod";
import type { PushBody, PushedRecord, resealedRecord } from "#shared/cloud/records.ts";
import { relationText, setRelations } from "#shared/records/relations.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import { timeText } from "../accounts/accounts.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";
import { Refused } from "../server/refused.ts";

const setNames = Object.values(SyncSetName);
const toSeconds = (time: number) => Math.floor(time / 1000);

/** JSON that is already serialized. */
export class JsonText {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/** The state of a push while it is being written. */
interface Push {
  accountId: number;
  deviceId: number;
  /** Seconds. */
  time: number;
  /** Ids of the new records, by the texts with which the push names them. */
  created: Map<string, number>;
  lastId: number;
}

/**
 * The encrypted records of all accounts. Times are whole seconds, so each account has its own clock, which never
 * goes back and advances with every write. Anything written after a response is therefore newer than that
 * response's `now`.
 */
export class Records {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  pull({ account }: Pick<Session, "account">, lastSynced: string | undefined): JsonText {
    return this.#database.transaction(() => this.#answer(account.id, sinceOf(lastSynced)));
  }

  /** Takes the push whole, or refuses it because it names a record that is not there. */
  push({ account, deviceId }: Session, { delete_sets = {}, last_synced, ...sets }: PushBody): JsonText {
    return this.#database.transaction(() => {
      const time = this.#tick(account.id);
      const named = [...setNames.flatMap((set) => sets[set] ?? []), ...idsIn(delete_sets)];
      const lastId = this.#lastId(account.id, named);
      const push: Push = { accountId: account.id, deviceId, time, created: new Map(), lastId };
      const former = this.#formerlyCreated(push);
      for (const set of setNames) for (const record of sets[set] ?? []) name(push, former, set, record);
      for (const set of setNames) for (const record of sets[set] ?? []) this.#save(push, set, record);
      for (const set of setNames) for (const id of delete_sets[set] ?? []) this.#delete(push, set, id);
      this.#rememberCreated(push);
      this.#database.run("UPDATE accounts SET last_record_id = ? WHERE id = ?", push.lastId, account.id);
      return this.#answer(account.id, sinceOf(last_synced), push.created);
    });
  }

  /** Puts records in the place of those with the same id, as a new password has sealed them. */
  replace(accountId: number, records: readonly z.infer<typeof resealedRecord>[]): void {
    const push: Push = { accountId, deviceId: 0, time: this.#tick(accountId), created: new Map(), lastId: 0 };
    for (const { set_name, ...record } of records) {
      if (!record.id) continue;
      // SSH settings come within the host or group that has them.
      if (record.ssh_config?.id) {
        this.#put(push, SyncSetName.SSH_CONFIGS, record.ssh_config.id, record.ssh_config);
        record.ssh_config = { id: record.ssh_config.id };
      }
      this.#put(push, set_name, record.id, record);
    }
  }

  /**
   * What the device has created with its last push, by the texts with which it names them. If the answer was lost, it
   * names them once more as new. What others have deleted since is made anew.
   */
  #formerlyCreated({ accountId, deviceId }: Push): Map<string, number> {
    const rows = this.#database.all(
      `SELECT set_name, local_id, id FROM created_records JOIN records USING (set_name, id)
       WHERE device_id = ? AND account_id = ? AND body IS NOT NULL`,
      ...[deviceId, accountId],
    );
    return new Map(rows.map(({ set_name, local_id, id }) => [relationText(set_name, local_id), id]));
  }

  #save(push: Push, set: SyncSetName, { local_id, ...record }: PushedRecord): void {
    const id = record.id ?? push.created.get(relationText(set, local_id ?? 0));
    const refuse = () =>
      new Refused(400, { data: { object: { object_set: set, ...(local_id && { local_id }) } } });
    if (!id) throw refuse();
    for (const [relation, into] of Object.entries(setRelations[set])) {
      const value = record[relation];
      const resolve = (reference: unknown) => {
        const target = this.#resolve(push, into, reference);
        if (!target) throw refuse();
        return { id: target };
      };
      if (Array.isArray(value)) record[relation] = value.map(resolve);
      else if (value) record[relation] = resolve(value);
    }
    this.#put(push, set, id, record);
  }

  #resolve({ accountId, created }: Push, set: SyncSetName, reference: unknown): number | undefined {
    if (typeof reference === "string") return created.get(reference);
    const id = typeof reference === "number" ? reference : Number(Object(reference).id);
    const isThere = this.#database.get(
      "SELECT 1 FROM records WHERE account_id = ? AND set_name = ? AND id = ? AND body IS NOT NULL",
      ...[accountId, set, id],
    );
    return isThere && id;
  }

  /** A deleted record stays deleted; the answer says so again. */
  #put({ accountId, time }: Push, set: SyncSetName, id: number, record: object): void {
    const body = JSON.stringify({ ...record, id, updated_at: timeText(time * 1000) });
    this.#database.run(
      `INSERT INTO records VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET changed_at = excluded.changed_at,
       body = CASE WHEN body IS NULL THEN NULL ELSE excluded.body END`,
      ...[accountId, set, id, time, body],
    );
  }

  #delete({ accountId, time }: Push, set: SyncSetName, id: number): void {
    this.#database.run(
      `INSERT INTO records VALUES (?, ?, ?, ?, NULL)
       ON CONFLICT DO UPDATE SET changed_at = excluded.changed_at, body = NULL`,
      ...[accountId, set, id, time],
    );
  }

  #rememberCreated({ deviceId, created }: Push): void {
    this.#database.run("DELETE FROM created_records WHERE device_id = ?", deviceId);
    for (const [text, id] of created) {
      const [set, localId] = text.split("/") as [string, string];
      this.#database.run(
        "INSERT INTO created_records VALUES (?, ?, ?, ?)",
        deviceId,
        set,
        Number(localId),
        id,
      );
    }
  }

  /** A service that was put back to an older state must not give an id that a device has had from it before. */
  #lastId(accountId: number, named: readonly { id?: number | null }[]): number {
    const { last } = this.#database.get(
      "SELECT last_record_id AS last FROM accounts WHERE id = ?",
      accountId,
    )!;
    return named.reduce((highest, { id }) => Math.max(highest, id ?? 0), last);
  }

  #now(accountId: number): number {
    const { clock } = this.#database.get("SELECT clock FROM accounts WHERE id = ?", accountId)!;
    return Math.max(clock, toSeconds(Date.now()));
  }

  #tick(accountId: number): number {
    const time = this.#now(accountId);
    this.#database.run("UPDATE accounts SET clock = ? WHERE id = ?", time + 1, accountId);
    return time;
  }

  #answer(accountId: number, since: number, created: ReadonlyMap<string, number> = new Map()): JsonText {
    const localIds = new Map(
      [...created].map(([text, id]) => {
        const [set, localId] = text.split("/");
        return [`${set}/${id}`, localId];
      }),
    );
    const sets: string[] = [];
    const deletedSets: string[] = [];
    for (const set of setNames) {
      const rows = this.#database.all(
        "SELECT id, body FROM records WHERE account_id = ? AND set_name = ? AND changed_at >= ?",
        ...[accountId, set, since],
      );
      const records = rows.flatMap(({ id, body }) => {
        if (body === null) return [];
        // Only the device that has created the record can do anything with its local id.
        const localId = localIds.get(`${set}/${id}`);
        return localId ? `{"local_id":${localId},${body.slice(1)}` : body;
      });
      const deleted = rows.filter(({ body }) => body === null).map(({ id }) => id);
      if (records.length > 0) sets.push(`"${set}":[${records.join()}],`);
      if (deleted.length > 0) deletedSets.push(`"${set}":[${deleted.join()}]`);
    }
    const now = timeText(this.#now(accountId) * 1000);
    return new JsonText(`{${sets.join("")}"delete_sets":{${deletedSets.join()}},"now":"${now}"}`);
  }
}

/** Gives a new record its id. */
function name(
  push: Push,
  former: Map<string, number>,
  set: SyncSetName,
  { id, local_id }: PushedRecord,
): void {
  if (id || !local_id) return;
  const text = relationText(set, local_id);
  push.created.set(text, former.get(text) ?? ++push.lastId);
}

const idsIn = (sets: NonNullable<PushBody["delete_sets"]>) =>
  setNames.flatMap((set) => (sets[set] ?? []).map((id) => ({ id })));

function sinceOf(text: string | undefined): number {
  const time = text ? parseBackendTimeFormat(text).getTime() : 0;
  return Number.isNaN(time) ? 0 : toSeconds(time);
}
