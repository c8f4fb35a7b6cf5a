import type { AnswerOf, BodyOf } from "#shared/cloud/operations.ts";
import type { Session, Sessions } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import { drawId } from "../record-ids.ts";
import { forbidden, type Rights } from "../rights.ts";
import { currentRevision, isLostRevision, nextRevision, noteRevisionGap } from "./history-revision.ts";
import { describeLog, type LogRow } from "./log-row.ts";
import { Reach } from "./reach.ts";

type Item = BodyOf<"syncHistory">["historyconnection_set"][number];

/** The part of the history that one device is to get: a condition on its rows, and the revision to begin after. */
interface Share {
  where: string;
  id: number;
  since: number;
}

interface HistoryParts {
  database: CloudDatabase;
  sessions: Sessions;
  rights: Rights;
  notices: Notices;
}

/** The encrypted connection histories. An item goes to everybody who may view its vault, or to its maker alone. */
export class History {
  readonly #parts: HistoryParts;
  readonly #database: CloudDatabase;

  constructor(parts: HistoryParts) {
    this.#parts = parts;
    this.#database = parts.database;
    noteRevisionGap(this.#database);
  }

  sync(session: Session, body: BodyOf<"syncHistory">): AnswerOf<"syncHistory"> {
    const { id: accountId } = session.account;
    return this.#database.transaction(() => {
      const reach = new Reach(accountId, this.#parts.rights.participations(accountId));
      for (const item of body.historyconnection_set) this.#save(session, reach, item);
      for (const id of body.delete_historyconnection_set) this.#delete(session, reach, id);
      this.#noteAccess(reach);
      const since = typeof body.revision === "number" ? body.revision : 0;
      const isLost = isLostRevision(this.#database, since);
      return { ...this.#answer(session, isLost ? 0 : since), is_whole: isLost };
    });
  }

  #save({ account, deviceId }: Session, reach: Reach, { id, local_id, ...item }: Item): void {
    const { encrypted_with: keyId } = item;
    const vaultId = keyId ? reach.vaults.find(({ vault }) => vault.key_id === keyId)?.vault.id : null;
    if (vaultId === undefined) throw forbidden();
    const values = [item.host ?? null, nextRevision(this.#database), JSON.stringify(item)];
    const isKnown =
      id &&
      this.#database.run(
        `UPDATE history SET host = ?, revision = ?, body = ?
         WHERE id = ? AND account_id = ? AND vault_id IS ? AND body IS NOT NULL`,
        ...[...values, id, account.id, vaultId],
      );
    if (isKnown) return;
    // An item whose response was lost is sent again and must not be stored twice.
    this.#database.run(
      `INSERT INTO history (id, account_id, vault_id, device_id, local_id, timestamp, host, revision, body)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET revision = excluded.revision`,
      ...[drawId(this.#database), account.id, vaultId, deviceId, local_id ?? null, item.timestamp, ...values],
    );
  }

  /** Only its maker deletes an item, and only while they may see it. */
  #delete({ account, deviceId }: Session, reach: Reach, id: number): void {
    const { rights, notices } = this.#parts;
    const item = this.#database.get(
      "SELECT vault_id FROM history WHERE id = ? AND account_id = ?",
      ...[id, account.id],
    );
    if (!item) return;
    const { vault_id } = item;
    if (vault_id !== null && !reach.canRead({ account_id: null, vault_id })) return;
    const revision = nextRevision(this.#database);
    this.#database.run("UPDATE history SET revision = ?, body = NULL WHERE id = ?", revision, id);
    this.#database.run("DELETE FROM logs WHERE history_id = ?", id);
    notices.tell(vault_id === null ? [account.id] : rights.readersOf(vault_id), "records", deviceId);
  }

  /** Gives a revision to each vault that the account has gained or lost since one of its devices last asked. */
  #noteAccess({ accountId, vaults }: Reach): void {
    const viewed = new Set(vaults.map(({ vault }) => vault.id));
    const rows = this.#database.all(
      "SELECT vault_id FROM history_access WHERE account_id = ? AND can_view",
      accountId,
    );
    for (const vaultId of viewed.symmetricDifference(new Set<number>(rows.map((row) => row.vault_id)))) {
      this.#database.run(
        "INSERT OR REPLACE INTO history_access VALUES (?, ?, ?, ?)",
        ...[accountId, vaultId, Number(viewed.has(vaultId)), nextRevision(this.#database)],
      );
    }
  }

  #answer(session: Session, since: number): AnswerOf<"syncHistory"> {
    const { account, deviceId } = session;
    const access = this.#database.all("SELECT * FROM history_access WHERE account_id = ?", account.id);
    const vaults: Share[] = access
      .filter(({ can_view }) => can_view)
      .map(({ vault_id, revision }) => ({
        where: "vault_id = ?",
        id: vault_id,
        since: revision > since ? 0 : since,
      }));
    const shares = [{ where: "account_id = ? AND vault_id IS NULL", id: account.id, since }, ...vaults];
    const read = (from: Share[], select: string, revision = "revision") =>
      from.flatMap(({ where, id, since }) =>
        this.#database.all(`${select} WHERE ${where} AND ${revision} > ?`, id, since),
      );

    const lost = access
      .filter(({ can_view, revision }) => !can_view && revision > since)
      .map(({ vault_id }) => ({ where: "vault_id = ?", id: vault_id, since: 0 }));
    const rows = read(shares, "SELECT id, account_id, device_id, local_id, body FROM history");
    const deleted = [
      ...rows.filter(({ body }) => body === null),
      ...read(lost, "SELECT id FROM history"),
      // A device may have items of a vault that its account has lost and gained again since.
      ...read([...vaults, ...lost], "SELECT id FROM gone_history"),
    ];
    const logs = read(
      shares,
      // The logs that have changed are far fewer than the items, so they are looked at first.
      "SELECT logs.* FROM logs CROSS JOIN history ON history.id = history_id",
      "logs.revision",
    ) as LogRow[];

    const devices = this.#listDevices(session, vaults);
    const devicesById = new Map(devices.map((device) => [device.id, device]));
    return {
      historyconnection_set: rows
        .filter(({ body }) => body !== null)
        .map(({ id, account_id, device_id, local_id, body }) => ({
          ...JSON.parse(body),
          id,
          // Local ids are only meaningful to the device that sent the item.
          ...(device_id === deviceId && { local_id }),
          actor_id: account_id,
          device: devicesById.get(device_id) ?? { id: device_id },
        })),
      hostinteraction_set: this.#listInteractions(account.id, since),
      deleted_historyconnection_set: deleted.map(({ id }) => id),
      log_set: logs.filter(({ state }) => state === "complete").map(describeLog),
      deleted_log_set: logs.filter(({ state }) => state === "deleted").map(({ id }) => id),
      device_set: devices,
      revision: currentRevision(this.#database),
    };
  }

  #listInteractions(accountId: number, since: number) {
    return this.#database
      .all(
        `SELECT host, max(timestamp) AS last_interacted_at FROM history WHERE account_id = ? AND body IS NOT NULL AND host IN
         (SELECT host FROM history WHERE account_id = ? AND revision > ?) GROUP BY host`,
        ...[accountId, accountId, since],
      )
      .map(({ host, last_interacted_at }) => ({ host, last_interacted_at }));
  }

  /** The account's own devices, and name and address of those from which teammates have connected. */
  #listDevices(session: Session, vaults: readonly Share[]) {
    const { sessions } = this.#parts;
    const ofTeammates = this.#database.all(
      `SELECT id, record ->> 'name' AS name FROM devices WHERE account_id != ? AND id IN
       (SELECT device_id FROM history WHERE vault_id IN (SELECT value FROM json_each(?)))`,
      ...[session.account.id, JSON.stringify(vaults.map(({ id }) => id))],
    ) as { id: number; name: string }[];
    return [...sessions.listDevices(session), ...ofTeammates].map((device) => ({
      ...device,
      ip_address: sessions.addressOf(device.id),
    }));
  }
}
