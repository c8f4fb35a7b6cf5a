import { ACCOUNT_RESET } from "#shared/cloud/operations.ts";
import type { DeviceRecord } from "#shared/cloud/records.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import { drawToken, hashToken } from "../secrets.ts";
import { Refused } from "../web/refused.ts";
import { type Account, type Accounts, timeText } from "./accounts.ts";

/** One device that is signed in to one account. */
export interface Session {
  account: Account;
  deviceId: number;
}

export class Sessions {
  readonly #database: CloudDatabase;
  readonly #accounts: Accounts;
  readonly #notices: Notices;

  constructor(database: CloudDatabase, accounts: Accounts, notices: Notices) {
    this.#database = database;
    this.#accounts = accounts;
    this.#notices = notices;
  }

  /** A device has one session: signing in again ends the one before. */
  start({ id }: Account, device: DeviceRecord): string {
    return this.#database.transaction(() => {
      const { id: deviceId } = this.#database.get(
        `INSERT INTO devices (account_id, token, record, active_at) VALUES (?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET record = excluded.record, active_at = excluded.active_at RETURNING id`,
        ...[id, device.token, describe(device), Date.now()],
      )!;
      return this.renew(deviceId);
    });
  }

  /** Replaces the device's token with a new one. */
  renew(deviceId: number): string {
    const token = drawToken();
    this.#database.run("INSERT OR REPLACE INTO sessions VALUES (?, ?)", hashToken(token), deviceId);
    this.#tellOf(deviceId);
    return token;
  }

  find(token: string): Session {
    const found = this.#database.get(
      "SELECT devices.id, account_id FROM sessions JOIN devices ON devices.id = device_id WHERE token_hash = ?",
      hashToken(token),
    );
    if (!found) {
      const isReset = this.#database.get(
        "SELECT 1 FROM reset_sessions WHERE token_hash = ?",
        hashToken(token),
      );
      throw new Refused(401, isReset ? ACCOUNT_RESET : "Your session has ended. Please sign in again.");
    }
    return { account: this.#accounts.get(found.account_id), deviceId: found.id };
  }

  ofDevice(deviceId: number): Session | undefined {
    const found = this.#database.get(
      "SELECT account_id FROM sessions JOIN devices ON devices.id = device_id WHERE device_id = ?",
      deviceId,
    );
    return found && { account: this.#accounts.get(found.account_id), deviceId };
  }

  /** Names the device's present session, for whatever must end with it. */
  hashOf(deviceId: number): string | undefined {
    return this.#database.get("SELECT token_hash FROM sessions WHERE device_id = ?", deviceId)?.token_hash;
  }

  /** Teammates see when somebody was last active. */
  noteActivity(deviceId: number): void {
    this.#database.run("UPDATE devices SET active_at = ? WHERE id = ?", Date.now(), deviceId);
  }

  /** The history shows from where a device was last seen. */
  noteAddress(deviceId: number, address: string): void {
    if (this.addressOf(deviceId) === address) return;
    this.#database.run("INSERT OR REPLACE INTO device_addresses VALUES (?, ?)", deviceId, address);
  }

  addressOf(deviceId: number): string | undefined {
    return this.#database.get("SELECT address FROM device_addresses WHERE device_id = ?", deviceId)?.address;
  }

  end(deviceId: number): void {
    this.#database.run("DELETE FROM sessions WHERE device_id = ?", deviceId);
    this.#tellOf(deviceId);
  }

  /** Before a reset: the devices are then told why their sessions have ended. */
  endAllForReset(account: Account): void {
    this.#database.run(
      `INSERT OR IGNORE INTO reset_sessions
       SELECT token_hash FROM sessions JOIN devices ON devices.id = device_id WHERE account_id = ?`,
      account.id,
    );
    this.endAll(account);
  }

  endAll({ id }: Account): void {
    this.#database.run(
      "DELETE FROM sessions WHERE device_id IN (SELECT id FROM devices WHERE account_id = ?)",
      id,
    );
    this.#notices.tell([id], "account");
  }

  update(deviceId: number, device: DeviceRecord): void {
    this.#database.run(
      "UPDATE devices SET record = ?, active_at = ? WHERE id = ?",
      describe(device),
      Date.now(),
      deviceId,
    );
  }

  /** Every device that has ever signed in. */
  listDevices({ account, deviceId }: Session) {
    return this.#database
      .all(
        `SELECT id, record, active_at, id IN (SELECT device_id FROM sessions) AS is_signed_in
         FROM devices WHERE account_id = ? ORDER BY active_at DESC`,
        account.id,
      )
      .map(({ id, record, active_at, is_signed_in }) => {
        const device: Omit<DeviceRecord, "token"> = JSON.parse(record);
        const state = { is_signed_in: Boolean(is_signed_in), is_current: id === deviceId };
        return { ...device, id, latest_activity: timeText(active_at), ...state };
      });
  }

  isOf({ id }: Account, deviceId: number): boolean {
    return Boolean(this.#database.get("SELECT 1 FROM devices WHERE id = ? AND account_id = ?", deviceId, id));
  }

  tokenOf(deviceId: number): string {
    return this.#database.get("SELECT token FROM devices WHERE id = ?", deviceId)!.token;
  }

  /** Whether the device has ever signed in to the account. */
  isKnownDevice({ id }: Account, token: string): boolean {
    return Boolean(this.#database.get("SELECT 1 FROM devices WHERE account_id = ? AND token = ?", id, token));
  }

  #tellOf(deviceId: number): void {
    const { account_id } = this.#database.get("SELECT account_id FROM devices WHERE id = ?", deviceId)!;
    this.#notices.tell([account_id], "account");
  }
}

/** The device token is not shown to other devices. */
const describe = ({ token: _, ...device }: DeviceRecord) => JSON.stringify(device);
