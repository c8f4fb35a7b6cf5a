import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import type { SettingsCollection, UserSettings } from "../storage/local-tables/settings-collection.ts";

type SettingsApi = Pick<CloudApi, "getSettings" | "updateSettings">;

const timeOf = ({ updated_at }: UserSettings) =>
  updated_at ? parseBackendTimeFormat(updated_at).getTime() : 0;

/** Syncs the account-wide settings between this device and the service. */
export class UserSettingsSync {
  readonly #api: SettingsApi;
  readonly #settings: SettingsCollection;

  constructor(api: SettingsApi, settings: SettingsCollection) {
    this.#api = api;
    this.#settings = settings;
  }

  /**
   * Resolves to the settings if they have changed since the last call of `delivered`. Newer changes from another device
   * win over `changes`.
   */
  async sync(
    changes: Partial<UserSettings> | undefined,
    signal: AbortSignal,
  ): Promise<UserSettings | undefined> {
    const formerTime = timeOf(this.#local);
    const remote = await this.#api.getSettings(signal);
    const [localTime, remoteTime] = [timeOf(this.#local), timeOf(remote)];
    // Every time is the service's own. One that has older settings than it gave before was put back from a backup.
    const isPutBack = formerTime > remoteTime;
    const isSent = isPutBack || (changes && localTime >= remoteTime);
    const current = isSent ? await this.#send(changes ?? {}, signal) : remote;
    signal.throwIfAborted();
    if (!changes && !isPutBack && remoteTime <= localTime)
      return this.#settings.areSettingsNew() ? current : undefined;
    await this.#settings.setSettingsNew(true);
    return this.#store(current);
  }

  /** Call this when the sync has ended and its caller applies the settings. Until then, the next sync has them too. */
  async delivered(): Promise<void> {
    if (this.#settings.areSettingsNew()) await this.#settings.setSettingsNew(false);
  }

  async push(changes: Partial<UserSettings>): Promise<UserSettings> {
    const settings = await this.#send(changes);
    if (changes.synchronize_key !== undefined) await this.#settings.setKeysHeldBack(false);
    return this.#store(settings);
  }

  get #local(): UserSettings {
    const { local_id: _, ...settings } = this.#settings.getSettings() ?? {};
    return settings;
  }

  #send(changes: Partial<UserSettings>, signal?: AbortSignal): Promise<UserSettings> {
    const ofAccount = this.#settings.areKeysHeldBack() && { synchronize_key: true };
    return this.#api.updateSettings({ ...this.#local, ...ofAccount, ...changes }, signal);
  }

  async #store(settings: UserSettings): Promise<UserSettings> {
    const areKeysHeldBack = this.#settings.areKeysHeldBack() && settings.synchronize_key === true;
    const own = areKeysHeldBack ? { ...settings, synchronize_key: false } : settings;
    // Once key sync is off in the whole account, this device follows it again. That is noted first: if the program ended in
    // between, the next change of a setting would switch key sync on for the account.
    if (!areKeysHeldBack) await this.#settings.setKeysHeldBack(false);
    await this.#settings.setSettings(own);
    return own;
  }
}
