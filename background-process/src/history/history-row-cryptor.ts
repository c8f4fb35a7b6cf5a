import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import { CryptoError, orRaise } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import type { HistoryRow, StoredHistoryRow } from "./history-row.ts";

/** Encrypts and decrypts the connection details of history rows. */
export class HistoryRowCryptor {
  cryptor: Cryptor | undefined;
  #invalidRowReported = false;

  encrypt({ command, session_log_data, ...row }: HistoryRow): StoredHistoryRow {
    const sealed = this.#seal(command);
    return session_log_data
      ? { ...row, command: sealed, session_log_data: this.#seal(session_log_data) }
      : { ...row, command: sealed };
  }

  /** Returns null for an unusable row. */
  decrypt({ session_log_data, ...row }: StoredHistoryRow): HistoryRow | null {
    const { cryptor } = this;
    invariant(cryptor);
    if (!row.command || !row.timestamp) {
      this.#reportInvalidRow(row);
      return null;
    }
    const command = cryptor.decrypt(row.command);
    if (!command || CryptoError.is(command)) {
      logger.info(`Failed to decrypt history, the command is ${command === "" ? "empty" : "unreadable"}`);
      return null;
    }
    const logData = session_log_data && cryptor.decrypt(session_log_data);
    return {
      ...row,
      command: JSON.parse(command),
      encrypted_with: row.encrypted_with ?? null,
      ...(logData && !CryptoError.is(logData) && { session_log_data: JSON.parse(logData) }),
    };
  }

  decryptAll(rows: readonly StoredHistoryRow[]): HistoryRow[] {
    return rows.flatMap((row) => this.decrypt(row) ?? []);
  }

  /** Re-encrypts the row with another cryptor. Values that cannot be decrypted stay as they are. */
  reEncrypt({ command, session_log_data, ...row }: StoredHistoryRow, next: Cryptor): StoredHistoryRow {
    const reseal = (sealed: string): string => {
      const text = this.cryptor!.decrypt(sealed);
      return CryptoError.is(text) ? sealed : orRaise(next.encrypt(text));
    };
    return {
      ...row,
      command: command && reseal(command),
      ...(session_log_data && { session_log_data: reseal(session_log_data) }),
    };
  }

  #seal(value: object): string {
    invariant(this.cryptor);
    const sealed = this.cryptor.encrypt(JSON.stringify(value));
    if (CryptoError.is(sealed)) throw new Error("Can not encrypt DB history item", { cause: sealed });
    return sealed;
  }

  #reportInvalidRow(row: Omit<StoredHistoryRow, "session_log_data">): void {
    if (this.#invalidRowReported) return;
    this.#invalidRowReported = true;
    const missingFields = (["command", "timestamp"] as const).filter((field) => !row[field]).join(", ");
    const legacyHistoriesWipedAt = LocalStorage.getLegacyHistoriesWipedAt();
    logger.exception("History read: unexpected row", undefined, {
      extra: { id: row.id, localId: row.local_id, missingFields, legacyHistoriesWipedAt },
    });
  }
}
