import { LOG_PART_BYTES, type LogPart, type LogRecord } from "#shared/cloud/logs.ts";
import type { AnswerOf, BodyOf } from "#shared/cloud/operations.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { measure } from "#shared/node/read-in-pieces.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import { drawId } from "../record-ids.ts";
import { forbidden, notFound, type Rights } from "../rights.ts";
import { nextRevision } from "../sync/history-revision.ts";
import { describeLog, type LogRow } from "../sync/log-row.ts";
import type { Place } from "../sync/reach.ts";
import { Refused } from "../web/refused.ts";
import type { LogParts, StoredPart } from "./log-parts.ts";
import { type Permit, type PresignedAddresses, WHOLE_LOG } from "./presigned-addresses.ts";

const UNFINISHED_LIFETIME_MS = 24 * 60 * 60 * 1000;

/** What one account may do with a history item that it may see. */
interface Access {
  place: Place;
  isMaker: boolean;
  isEditor: boolean;
  keepsLogs: boolean;
}

interface LogsParts {
  database: CloudDatabase;
  rights: Rights;
  notices: Notices;
  logParts: LogParts;
  presignedAddresses: PresignedAddresses;
}

export const eTagOf = ({ checksum }: LogPart) => `"${Buffer.from(checksum, "base64").toString("hex")}"`;

const unfitParts = () => Refused.field("parts", "The parts do not make up the log.");

/** The session logs of history items and the comments on them, both encrypted. Every call checks the asker's rights. */
export class Logs {
  readonly #parts: LogsParts;
  readonly #database: CloudDatabase;

  constructor(parts: LogsParts) {
    this.#parts = parts;
    this.#database = parts.database;
  }

  /** Repeated with the same checksum, it keeps what has arrived so far. */
  start(session: Session, body: BodyOf<"startLogUpload">): LogRecord {
    const { history_connection, size_in_bytes: size, checksum, disconnected_at, bookmark_comment } = body;
    return this.#database.transaction(() => {
      const access = this.#requireAccess(session, history_connection);
      requireUploader(access);
      const former = this.#database.get("SELECT * FROM logs WHERE history_id = ?", history_connection);
      const isRepeated = former?.state !== "deleted" && former?.checksum === checksum && former.size === size;
      if (former && !isRepeated) this.#database.run("DELETE FROM log_parts WHERE log_id = ?", former.id);
      const state = isRepeated ? former.state : "started";
      const log = this.#database.get(
        `INSERT INTO logs (id, history_id, state, size, checksum, disconnected_at, comment, started_at, revision)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, 0) ON CONFLICT DO UPDATE SET state = excluded.state, size = excluded.size,
         checksum = excluded.checksum, disconnected_at = excluded.disconnected_at, started_at = excluded.started_at,
         comment = coalesce(excluded.comment, comment) RETURNING *`,
        ...[drawId(this.#database), history_connection, state, size, checksum, disconnected_at],
        ...[bookmark_comment ?? null, Date.now()],
      ) as LogRow;
      if (state === "complete" && log.comment !== former?.comment) this.#publish(log, access, session);
      return describeLog(log);
    });
  }

  presignParts(
    session: Session,
    { id, presign_parts }: BodyOf<"presignLogParts">,
  ): AnswerOf<"presignLogParts"> {
    const { log } = this.#requireUpload(session, id);
    if (presign_parts.some(({ part_number }) => part_number > Math.ceil(log.size / LOG_PART_BYTES))) {
      throw Refused.field("presign_parts", "The log has no part with this number.");
    }
    return {
      presigned: presign_parts.map((part) => ({
        url: this.#parts.presignedAddresses.make({ ...part, logId: id }),
        checksum: part.checksum,
      })),
    };
  }

  /** A complete log does not change. It only accepts its own parts again, from a client that missed the completion. */
  async putPart({ logId, ...part }: Permit, bytes: AsyncIterable<Buffer>): Promise<void> {
    const { logParts } = this.#parts;
    const isWanted = () => {
      const state = this.#find(logId)?.state;
      if (state === "started") return true;
      if (state !== "complete") throw notFound();
      if (logParts.list(logId)[part.part_number - 1]?.checksum !== part.checksum) throw unfitParts();
      return false;
    };
    isWanted();
    await logParts.put(logId, part, bytes, isWanted);
  }

  async complete(
    session: Session,
    { id, parts: named }: BodyOf<"completeLogUpload">,
  ): Promise<AnswerOf<"completeLogUpload">> {
    const { logParts } = this.#parts;
    const { log } = this.#requireUpload(session, id);
    const stored = logParts.list(id);
    const expected = stored.map(({ file: _, ...part }) => ({ ...part, e_tag: eTagOf(part) }));
    if (!deepEqual(named, expected)) throw unfitParts();
    if (log.state === "complete") return { completed_log: describeLog(log), deleted_logs: [] };

    const found = await measure(logParts.read(stored)).catch((error) => {
      // The files may have been removed meanwhile, together with the right to upload.
      this.#requireUpload(session, id);
      throw error;
    });
    await logParts.flush();
    return this.#database.transaction(() => {
      const { log, access } = this.#requireUpload(session, id);
      const isWhole = found.size === log.size && found.checksum === log.checksum;
      if (!isWhole || !deepEqual(logParts.list(id), stored)) throw unfitParts();
      this.#database.run("UPDATE logs SET state = 'complete' WHERE id = ?", id);
      this.#publish(log, access, session);
      return { completed_log: describeLog(log), deleted_logs: [] };
    });
  }

  presignDownload(session: Session, id: number): string {
    const { state, size, checksum } = this.#requireLog(session, id).log;
    if (state !== "complete") throw notFound();
    return this.#parts.presignedAddresses.make({ logId: id, part_number: WHOLE_LOG, size, checksum });
  }

  /** The parts of the log that a download address was made for. */
  partsToDownload({ logId, checksum }: Permit): StoredPart[] {
    const log = this.#find(logId);
    if (log?.state !== "complete" || log.checksum !== checksum) throw notFound();
    return this.#parts.logParts.list(logId);
  }

  /** All or nothing. */
  updateBookmarks(session: Session, body: BodyOf<"updateLogBookmarks">): AnswerOf<"updateLogBookmarks"> {
    const { create_and_update_bookmarks, remove_bookmarks } = body;
    const setComment = (id: number, comment: string | null) => {
      const { log, access } = this.#requireLog(session, id);
      if (log.state === "deleted" || (log.state === "started" && !access.isMaker)) throw notFound();
      if (!access.isMaker && !access.isEditor) throw forbidden();
      this.#database.run("UPDATE logs SET comment = ? WHERE id = ?", comment, id);
      if (log.state === "complete") this.#publish(log, access, session);
    };
    this.#database.transaction(() => {
      for (const { log_id, bookmark_comment } of create_and_update_bookmarks)
        setComment(log_id, bookmark_comment);
      for (const id of remove_bookmarks) setComment(id, null);
    });
    return { create_and_update_bookmarks };
  }

  /** Deletes the logs of a vault with their comments. The history items stay. */
  deleteAllAt(place: Place): void {
    const { account_id, vault_id } = place;
    const items = "SELECT id FROM history WHERE vault_id IS ? AND (vault_id IS NOT NULL OR account_id = ?)";
    this.#database.transaction(() => {
      this.#database.run(
        `DELETE FROM log_parts WHERE log_id IN (SELECT id FROM logs WHERE history_id IN (${items}))`,
        ...[vault_id, account_id],
      );
      this.#database.run(
        `UPDATE logs SET state = 'deleted', comment = NULL, revision = ?
         WHERE state != 'deleted' AND history_id IN (${items})`,
        ...[nextRevision(this.#database), vault_id, account_id],
      );
    });
    this.#tell(place);
  }

  /** The rows stay: named as deleted, a log would be destroyed on the device that has yet to upload it. */
  removeUnfinished(): void {
    this.#database.run(
      "DELETE FROM log_parts WHERE log_id IN (SELECT id FROM logs WHERE state = 'started' AND started_at < ?)",
      Date.now() - UNFINISHED_LIFETIME_MS,
    );
  }

  #find(id: number): LogRow | undefined {
    return this.#database.get("SELECT * FROM logs WHERE id = ?", id) as LogRow | undefined;
  }

  #requireLog(session: Session, id: number): { log: LogRow; access: Access } {
    const log = this.#find(id);
    if (!log) throw notFound();
    return { log, access: this.#requireAccess(session, log.history_id) };
  }

  #requireUpload(session: Session, id: number): { log: LogRow; access: Access } {
    const found = this.#requireLog(session, id);
    requireUploader(found.access);
    if (found.log.state === "deleted") throw notFound();
    return found;
  }

  /** An item that the account may not see is not told from one that does not exist. */
  #requireAccess({ account }: Session, historyId: number): Access {
    const { rights } = this.#parts;
    const item = this.#database.get(
      "SELECT account_id, vault_id FROM history WHERE id = ? AND body IS NOT NULL",
      historyId,
    );
    if (!item) throw notFound();
    const { account_id, vault_id } = item;
    const isMaker = account_id === account.id;
    const own = vault_id === null ? undefined : rights.participation(account.id, vault_id);
    if (vault_id === null ? !isMaker : !own?.canView) throw notFound();
    rights.requireSecondFactor(account);
    return {
      place: { account_id: own ? null : account_id, vault_id },
      isMaker,
      isEditor: Boolean(own?.permissions.has("editVaultData")),
      keepsLogs: own ? Boolean(own.vault.keeps_logs) : rights.keepsPersonalLogs(account),
    };
  }

  /** Puts the log into the next history sync of everybody who may see it. */
  #publish({ id }: LogRow, { place }: Access, { deviceId }: Session): void {
    this.#database.run("UPDATE logs SET revision = ? WHERE id = ?", nextRevision(this.#database), id);
    this.#tell(place, deviceId);
  }

  #tell({ account_id, vault_id }: Place, exceptDeviceId?: number): void {
    const { rights, notices } = this.#parts;
    notices.tell(vault_id === null ? [account_id!] : rights.readersOf(vault_id), "records", exceptDeviceId);
  }
}

function requireUploader({ isMaker, keepsLogs }: Access): void {
  if (!isMaker) throw forbidden();
  // A client destroys its recording on this status, so nothing else may be answered with it.
  if (!keepsLogs) throw new Refused(409, "Session logs are turned off for this vault.");
}
