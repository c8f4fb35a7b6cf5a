import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { getDefaultProtocol } from "#shared/records/default-protocol.ts";
import type { Host } from "#shared/records/host.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { sameVault, type VaultConfig } from "#shared/records/vault.ts";
import { CryptorVersion } from "../encryption/cipher-text.ts";
import { AggregatedCryptoError, CryptoError, orRaise } from "../encryption/crypto-error.ts";
import { SyncOptionsCryptor } from "../encryption/sync-options-cryptor.ts";
import type { SyncOptions } from "../sync/sync-options.ts";
import type { ReadableBookmark } from "./bookmarks.ts";
import { sendInBatches } from "./history-batches.ts";
import { historyCommandSchema } from "./history-command-schema.ts";
import type { HistoryRepository, UnsyncedHistory } from "./history-repository.ts";
import type { HistoryRow } from "./history-row.ts";
import type { HistorySyncResult } from "./history-sync-result.ts";
import type { LogSetRecord } from "./history-tables.ts";
import type { HistoryApi, HistoryItem, ReceivedHistoryItem } from "./history-wire.ts";

type Operation = "encrypt" | "decrypt";

/**
 * Syncs the connection history with the cloud service. Each connection is encrypted with the key of its host's
 * vault, unless the host has moved there since.
 */
export class HistorySynchronizer {
  #api: HistoryApi;
  #repository: HistoryRepository;

  constructor(api: HistoryApi, store: { historyRepository: HistoryRepository }) {
    this.#api = api;
    this.#repository = store.historyRepository;
  }

  async sync(
    options: SyncOptions,
    unsynced: UnsyncedHistory,
    hosts: readonly Host[],
  ): Promise<HistorySyncResult> {
    const rows = unsynced.created.toSorted((a, b) => timeOf(b) - timeOf(a));
    const items = this.encryptForSync(options, rows, hosts);
    const failures = items.filter((item) => CryptoError.is(item));
    if (failures.length > 0) {
      const error = new AggregatedCryptoError(failures);
      logger.exception("sync encryption failed", error);
      throw error;
    }
    const answer = await sendInBatches(this.#api, this.#repository, {
      items: items as HistoryItem[],
      deleted: unsynced.deleted,
      historyLastId: unsynced.historyLastId ?? null,
      revision: unsynced.revision ?? null,
    });
    const created = this.#readable(this.decryptFromSync(options, answer.historyconnection_set));
    const commented = answer.log_set.filter(isBookmarked);
    // The vault was granted after its keys were read. Its items must come again, so the revision stays.
    const lacksKey = answer.historyconnection_set.some(
      ({ encrypted_with }) => encrypted_with && !options.vaultRoles?.has(encrypted_with),
    );
    return {
      created,
      named: new Map(answer.historyconnection_set.map((item) => [item.id, item])),
      isWhole: answer.is_whole === true,
      deleted: answer.deleted_historyconnection_set,
      hostInteractions: answer.hostinteraction_set.map(({ host, last_interacted_at }) => ({
        host_id: host,
        last_interacted_at: parseBackendTimeFormat(last_interacted_at),
      })),
      logSet: answer.log_set,
      deletedLogSet: answer.deleted_log_set,
      deviceSet: answer.device_set,
      revision: lacksKey ? undefined : answer.revision,
      bookmarks: this.decryptBookmarksFromSync(
        options,
        commented.map(({ id, bookmark_comment, history_connection }) => ({
          log_id: id,
          bookmark_comment: bookmark_comment!,
          history_connection,
        })),
        answer.historyconnection_set,
      ),
      deletedBookmarks: answer.log_set.flatMap((log) => (isBookmarked(log) ? [] : log.id)),
    };
  }

  /** For each row, returns the item to send or the error that prevents it. */
  encryptForSync(
    options: SyncOptions,
    rows: readonly HistoryRow[],
    hosts: readonly Host[],
  ): (HistoryItem | CryptoError)[] {
    const byId = new Map(hosts.map((host) => [host.id, host]));
    const byLocalId = new Map(hosts.map((host) => [host.local_id, host]));
    return rows.map((row) => {
      const { id, local_id } = row.host ?? {};
      const host = id ? byId.get(id) : local_id ? byLocalId.get(local_id) : undefined;
      const sealed = encryptHistoryCommandWithFallback(row, options, host);
      if (CryptoError.is(sealed)) return sealed;
      const { connection_type, error_message } = row.command;
      return {
        id: row.id,
        success: !error_message,
        local_id: row.local_id,
        timestamp: row.timestamp,
        command: sealed.command,
        updated_at: row.updated_at,
        created_at: row.created_at,
        device: (row.device as { id?: number } | null | undefined)?.id,
        set_name: "historyconnection_set",
        host: host?.id ?? null,
        encrypted_with: sealed.encryptedWith,
        protocol: connection_type ?? (host ? getDefaultProtocol(host) : null),
      };
    });
  }

  /** For each item, returns the row or the decryption error. */
  decryptFromSync(options: SyncOptions, items: readonly ReceivedHistoryItem[]): (HistoryRow | CryptoError)[] {
    return items.map((item) => {
      try {
        const text = new SyncOptionsCryptor(options, vaultOf(item.encrypted_with)).decrypt(item.command);
        if (CryptoError.is(text)) return failure(item, "decrypt", "Cannot decrypt remote history item");
        if (!text) return failure(item, "decrypt", "empty decrypt");
        return toRow(item, text);
      } catch (error) {
        return failure(item, "decrypt", failureOf(error).message, error);
      }
    });
  }

  encryptBookmarks(
    options: SyncOptions,
    bookmarks: readonly ReadableBookmark[],
    vaults: ReadonlyMap<number, number | null>,
  ): ReadableBookmark[] {
    return convertBookmarks("encrypt", options, bookmarks, vaults);
  }

  decryptBookmarks(
    options: SyncOptions,
    bookmarks: readonly ReadableBookmark[],
    vaults: ReadonlyMap<number, number | null>,
  ): ReadableBookmark[] {
    return convertBookmarks("decrypt", options, bookmarks, vaults);
  }

  /** Comments arrive with the logs, and only the log's connection tells which vault key decrypts them. */
  decryptBookmarksFromSync(
    options: SyncOptions,
    bookmarks: readonly (ReadableBookmark & { history_connection: number })[],
    items: readonly ReceivedHistoryItem[],
  ): ReadableBookmark[] {
    if (bookmarks.length === 0) return [];
    const received = new Map(items.map(({ id, encrypted_with }) => [id, encrypted_with ?? null]));
    const missing = bookmarks
      .map(({ history_connection }) => history_connection)
      .filter((id) => !received.has(id));
    const stored = this.#repository.getVaultInfoForHistoryConnectionIds(missing);
    const vaults = new Map<number, number | null>();
    for (const { log_id, history_connection: id } of bookmarks) {
      const vault = received.has(id) ? received.get(id) : stored.get(id);
      if (vault !== undefined) vaults.set(log_id, vault);
      else {
        const error = new Error(`History connection ${id} not found in response or database`);
        logger.exception("No vault info found for history connection", error);
      }
    }
    return this.decryptBookmarks(options, bookmarks, vaults);
  }

  #readable(rows: readonly (HistoryRow | CryptoError)[]): HistoryRow[] {
    const failures = rows.filter((row) => CryptoError.is(row));
    if (failures.length > 0) {
      const error = new AggregatedCryptoError(failures);
      logger.exception(`History sync: skipped ${failures.length} items due to decryption failure`, error, {
        extra: { errorContext: error.errorContext },
      });
    }
    return rows.filter((row) => !CryptoError.is(row)) as HistoryRow[];
  }
}

/** An empty comment is a bookmark too. */
const isBookmarked = ({ bookmark_comment }: LogSetRecord) => typeof bookmark_comment === "string";

const timeOf = ({ timestamp }: HistoryRow) => parseBackendTimeFormat(timestamp).getTime();

const vaultOf = (encrypted_with: number | null | undefined): VaultConfig => ({
  encrypted_with: encrypted_with ?? null,
  is_shared: Boolean(encrypted_with),
});

/** Without the key of its host's vault the connection goes into the user's own history. */
function encryptHistoryCommandWithFallback(
  row: HistoryRow,
  options: SyncOptions,
  host: Host | undefined,
): { command: string; encryptedWith: number | null } | CryptoError {
  const text = JSON.stringify(row.command);
  // Whoever may view the vault to which the host has moved must not be shown what was done before.
  const encrypted_with = host && sameVault(host, row) ? row.encrypted_with : null;
  const seal = (vault?: VaultConfig, encryptedWith: number | null = null) => {
    const command = new SyncOptionsCryptor(options, vault).encrypt(text);
    if (CryptoError.is(command)) return command.withContext(contextOf(row, "encrypt", command.message));
    return command ? { command, encryptedWith } : failure(row, "encrypt", "empty encrypt");
  };
  try {
    const vault = vaultOf(encrypted_with);
    // A missing key throws, and so must one that does not work.
    return orRaise(seal(vault, encrypted_with));
  } catch (error) {
    const { id, local_id } = row;
    logger.exception("History sync: falling back to personal cryptor for encryption", error, {
      extra: { id, local_id, encrypted_with },
    });
  }
  try {
    return seal();
  } catch (error) {
    const message = failureOf(error).message;
    return new CryptoError(
      "encrypt fallback to personal cryptor failed",
      CryptorVersion.sodium,
      error,
    ).withContext(contextOf(row, "encrypt", message));
  }
}

function convertBookmarks(
  operation: Operation,
  options: SyncOptions,
  bookmarks: readonly ReadableBookmark[],
  vaults: ReadonlyMap<number, number | null>,
): ReadableBookmark[] {
  return bookmarks.flatMap(({ log_id, bookmark_comment }) => {
    const vault = vaults.get(log_id);
    if (vault === undefined) return [];
    try {
      const comment = new SyncOptionsCryptor(options, vaultOf(vault))[operation](bookmark_comment);
      return CryptoError.is(comment) ? [] : [{ log_id, bookmark_comment: comment }];
    } catch (error) {
      logger.exception(`Failed to ${operation} bookmark comment`, error);
      return [];
    }
  });
}

/** A teammate can put any field into an item, so those that only this device or a log may set are left out. */
function toRow(received: ReceivedHistoryItem, commandText: string): HistoryRow {
  const { session_log_data: _, disconnected_at: __, window_id: ___, ...item } = received;
  const connected_at = parseBackendTimeFormat(item.timestamp).getTime();
  if (Number.isNaN(connected_at)) throw new Error("The item has no valid time.");
  const command = historyCommandSchema.parse(JSON.parse(commandText));
  const refer = (id: number | undefined) => (id ? { id, local_id: null } : null);
  return {
    ...item,
    local_id: item.local_id ?? undefined,
    encrypted_with: item.encrypted_with ?? null,
    active: false,
    command,
    host: refer(command.host_id),
    ssh_key: refer(command.key_id),
    identity: refer(command.visible_identity_id),
    connected_at,
  };
}

interface Item {
  id?: number;
  local_id?: number | null;
}

function contextOf({ id, local_id }: Item, operation: Operation, message: string) {
  return { kind: "Connection", id: id ?? null, local_id: local_id ?? 0, message, operation };
}

function failure(item: Item, operation: Operation, message: string, cause?: unknown): CryptoError {
  return new CryptoError(`${operation} failed`, CryptorVersion.sodium, cause).withContext(
    contextOf(item, operation, message),
  );
}
