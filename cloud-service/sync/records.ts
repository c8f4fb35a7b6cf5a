import type { z } from "zod";
import type { PushBody, resealedRecord } from "#shared/cloud/records.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { type Account, timeText } from "../accounts/accounts.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import type { Rights } from "../rights.ts";
import { type AnswerMark, markAnswer } from "./answer-marks.ts";
import { type Clocks, toSeconds } from "./clocks.ts";
import { Reach } from "./reach.ts";
import { findRecord, RecordPush, readBody } from "./record-push.ts";

/** JSON that needs not be written again. */
export class JsonText {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type PullQuery = Pick<Partial<PushBody>, "last_synced" | "last_answer">;

/** Without a body, the record is named as deleted. */
interface Answered {
  id: number;
  set_name: SyncSetName;
  body: string | null;
}

/** The sealed records of all accounts and vaults. */
export class Records {
  readonly #database: CloudDatabase;
  readonly #rights: Rights;
  readonly #clocks: Clocks;
  readonly #notices: Notices;

  constructor(database: CloudDatabase, rights: Rights, clocks: Clocks, notices: Notices) {
    this.#database = database;
    this.#rights = rights;
    this.#clocks = clocks;
    this.#notices = notices;
  }

  /** All of the account's records, or only what has changed since the given time. */
  pull({ account, deviceId }: Session, { last_synced, last_answer }: PullQuery = {}): JsonText {
    return this.#database.transaction(() => {
      const reach = this.#reachOf(account);
      return this.#answer(reach, sinceOf(last_synced), markAnswer(this.#database, deviceId, last_answer));
    });
  }

  /** Stores what the sender may change. Refuses it all when it names an unknown record, or adds to a closed vault. */
  push(
    { account, deviceId }: Session,
    { last_synced, last_answer, names_lost = false, ...changes }: PushBody,
  ): JsonText {
    return this.#database.transaction(() => {
      const [reach, since] = [this.#reachOf(account), sinceOf(last_synced)];
      const mark = markAnswer(this.#database, deviceId, last_answer);
      // The device has made these changes to later states than those here, with which it is to merge them first.
      if (mark?.is_put_back) return this.#answer(reach, since, mark);
      const time = this.#clocks.tick(account.id);
      const push = new RecordPush(this.#database, this.#rights, { reach, time, since, names_lost });
      push.apply(changes);
      this.#notices.tell(push.readers, "records", deviceId);
      return this.#answer(reach, since, mark, push);
    });
  }

  /** Puts records in the place of the account's own with the same id, as a new password has sealed them. */
  replace(accountId: number, records: readonly z.infer<typeof resealedRecord>[]): void {
    const time = this.#clocks.tick(accountId);
    const put = (set: SyncSetName, id: number, record: object) => {
      if (vaultKeyOf(record) !== null) return;
      this.#database.run(
        `UPDATE records SET changed_at = ?, body = json_set(?, '$.edited_at', body ->> 'edited_at')
         WHERE id = ? AND set_name = ? AND account_id = ? AND body IS NOT NULL`,
        ...[time, JSON.stringify({ ...record, id, updated_at: timeText(time * 1000) }), id, set, accountId],
      );
    };
    for (const { set_name, ...record } of records) {
      if (!record.id) continue;
      // SSH settings come within the host or group that has them.
      if (record.ssh_config?.id) {
        put(SyncSetName.SSH_CONFIGS, record.ssh_config.id, record.ssh_config);
        record.ssh_config = { id: record.ssh_config.id };
      }
      put(set_name, record.id, record);
    }
  }

  #reachOf(account: Account): Reach {
    this.#rights.requireSecondFactor(account);
    return new Reach(account.id, this.#rights.participations(account.id));
  }

  #answer(reach: Reach, since: number, mark?: AnswerMark, push?: RecordPush): JsonText {
    const answered = new Map<string, Answered>();
    // After the service was put back, the device gets all records, but not once more the ids of those that were taken from it
    // before: it has removed them. One that it still has was given back to it since, in the state that the service has lost.
    const changedSince = mark?.is_put_back ? 0 : since;
    // A record that was taken from the account and given back stands in several of these lists. The last one counts.
    for (const rows of [
      this.#lost(reach, since),
      this.#leftOut(reach, push),
      ...this.#changed(reach, changedSince),
    ]) {
      for (const row of rows) answered.set(`${row.set_name}/${row.id}`, row);
    }
    // A device takes a record that it has deleted and gets again for one that it may not delete.
    for (const text of push?.postponed ?? []) answered.delete(text);
    const sets: string[] = [];
    const deletedSets: string[] = [];
    for (const [set, rows] of Map.groupBy(answered.values(), ({ set_name }) => set_name)) {
      const records = rows.flatMap(({ id, body }) => {
        // Only the device that has created the record can do anything with its local id.
        const localId = push?.localIds.get(id);
        // The device does not know the id by which its record is named as deleted.
        if (body === null) return push?.gone.has(id) ? JSON.stringify({ local_id: localId, id }) : [];
        return localId ? `{"local_id":${localId},${body.slice(1)}` : body;
      });
      const deleted = rows.filter(({ body }) => body === null).map(({ id }) => id);
      if (records.length > 0) sets.push(`"${set}":[${records.join()}],`);
      if (deleted.length > 0) deletedSets.push(`"${set}":[${deleted.join()}]`);
    }
    const rest = {
      ...(push && push.newer.size > 0 && { newer_sets: Object.fromEntries(push.newer) }),
      now: timeText(this.#clocks.now(reach.accountId) * 1000),
      time: Date.now(),
      ...mark,
    };
    return new JsonText(
      `{${sets.join("")}"delete_sets":{${deletedSets.join()}},${JSON.stringify(rest).slice(1)}`,
    );
  }

  #lost({ accountId }: Reach, since: number): Answered[] {
    const sql = "SELECT id, set_name, NULL AS body FROM lost_records WHERE account_id = ? AND lost_at >= ?";
    return this.#database.all(sql, accountId, since) as Answered[];
  }

  #leftOut(reach: Reach, push: RecordPush | undefined): Answered[] {
    return [...(push?.leftOut.values() ?? [])].map(({ set, id }) => {
      const stored = findRecord(this.#database, id);
      const isReadable = stored?.set_name === set && reach.canRead(stored);
      return { id, set_name: set, body: isReadable ? readBody(this.#database, id) : null };
    });
  }

  /** A vault that the account has gained since comes whole. */
  #changed({ accountId, vaults }: Reach, since: number): Answered[][] {
    const select = (column: "account_id" | "vault_id", id: number, from: number) =>
      this.#database.all(
        `SELECT id, set_name, body FROM records WHERE ${column} = ? AND changed_at >= ?`,
        ...[id, from],
      ) as Answered[];
    return [
      select("account_id", accountId, since),
      ...vaults.map(({ vault, readableSince }) =>
        select("vault_id", vault.id, readableSince >= since ? 0 : since),
      ),
    ];
  }
}

function sinceOf(text: string | undefined): number {
  const time = text ? parseBackendTimeFormat(text).getTime() : 0;
  return Number.isNaN(time) ? 0 : toSeconds(time);
}
