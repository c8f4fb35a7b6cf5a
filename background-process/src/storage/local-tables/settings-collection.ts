import { invariant } from "#shared/invariant.ts";
import { databaseAt } from "../database/database.ts";
import type { Table } from "../database/table.ts";

type Fields = Record<string, unknown>;

interface TeamInfo {
  /** The e-mail of the team's owner. */
  owner?: string;
  owner_id?: number;
}

interface UserRecord extends Fields {
  local_id: "user";
  username_str?: string;
  user_id: number | null;
  has_sso?: boolean;
  authorizedFeatures?: Fields;
  teamPermissions?: unknown[];
  teamInfo?: TeamInfo;
  is_team?: boolean;
  is_owner?: boolean;
  two_factor_auth?: boolean;
  secure_data?: LegacyCredentials | null;
}

/** Credentials as older versions stored them, inside the settings. */
interface LegacyCredentials {
  api_key: string;
  encryption_key: string;
  encryption_salt: string;
  hmac_key: string;
  hmac_salt: string;
}

/** The user's settings as the service keeps them. */
export interface UserSettings extends Fields {
  updated_at?: string;
  synchronize_key?: boolean;
}

interface UserTeamStatus {
  isTeam: boolean | null;
  isOwner: boolean | null;
  teamOwnerEmail: string | undefined;
  teamOwnerId: number | undefined;
}

interface SettingsRecords {
  user: UserRecord;
  last_sync: {
    local_id: "last_sync";
    date?: number;
    answer?: string;
    areKeysBehind?: boolean;
    areKeysHeldBack?: boolean;
    areSettingsNew?: boolean;
  };
  user_settings: UserSettings & { local_id: "user_settings" };
}

type Name = keyof SettingsRecords;

const defaults: SettingsRecords = {
  user: {
    local_id: "user",
    username: "",
    password: "",
    user_id: null,
    authorizedFeatures: {},
    teamPermissions: [],
  },
  last_sync: { local_id: "last_sync" },
  user_settings: { local_id: "user_settings" },
};

/** Three records outside the vaults: the last known account, its settings, and the last sync. */
export class SettingsCollection {
  #path: string;
  #table: Table | undefined;
  #records: Partial<SettingsRecords> = {};

  constructor(databasePath: string) {
    this.#path = databasePath;
  }

  async initializeStorage(): Promise<void> {
    const versions = [{ version: 1, tables: { settings: "local_id,&local_id" } }];
    this.#table = databaseAt(this.#path).openTables("settings", versions).settings;
    this.#load();
    if (await this.getOrCreateDefaultSettings()) this.#load();
  }

  async generateData(): Promise<boolean> {
    return this.getOrCreateDefaultSettings();
  }

  /** Resolves to whether a record was missing. */
  async getOrCreateDefaultSettings(): Promise<boolean> {
    const missing = (Object.keys(defaults) as Name[]).filter((name) => !this.#records[name]);
    if (missing.length === 0) return false;
    this.#records = { ...defaults, ...this.#records };
    this.#opened.putAll(Object.values(this.#records));
    return true;
  }

  /** Stores what the service last reported about the account. */
  async setAccountFacts(
    facts: Pick<
      UserRecord,
      "two_factor_auth" | "authorizedFeatures" | "teamPermissions" | "teamInfo" | "is_team" | "is_owner"
    >,
  ): Promise<void> {
    this.#save("user", facts);
  }

  // "Deprecated" is only part of these names: they are in use, and the one way to what is stored about the user.

  getDeprecatedUserStr(): string | undefined {
    return this.#records.user?.username_str;
  }

  async setDeprecatedUserStr(username_str: string): Promise<void> {
    this.#save("user", { username_str });
  }

  getDeprecatedUserHasSso(): boolean | undefined {
    return this.#records.user?.has_sso;
  }

  async setDeprecatedUserHasSso(has_sso: boolean): Promise<void> {
    this.#save("user", { has_sso });
  }

  getDeprecatedUserId(): number | null | undefined {
    return this.#records.user?.user_id;
  }

  async setDeprecatedUserId(user_id: number | null): Promise<void> {
    this.#save("user", { user_id });
  }

  getDeprecatedAuthorizedFeatures(): Fields {
    return this.#records.user?.authorizedFeatures ?? {};
  }

  async setDeprecatedAuthorizedFeatures(authorizedFeatures: Fields): Promise<void> {
    this.#save("user", { authorizedFeatures });
  }

  getDeprecatedTeamPermissions(): unknown[] {
    return this.#records.user?.teamPermissions ?? [];
  }

  async setDeprecatedTeamPermissions(teamPermissions: unknown[]): Promise<void> {
    this.#save("user", { teamPermissions });
  }

  async setDeprecatedTeamInfo(teamInfo: TeamInfo): Promise<void> {
    this.#save("user", { teamInfo });
  }

  getDeprecatedUserData(): LegacyCredentials | null | undefined {
    return this.#records.user?.secure_data;
  }

  async setUserData(secure_data: LegacyCredentials | null): Promise<void> {
    this.#save("user", { secure_data });
  }

  getDeprecatedUserTeamStatus(): UserTeamStatus {
    const { user } = this.#records;
    if (!user) return { isTeam: null, isOwner: null, teamOwnerEmail: "", teamOwnerId: -1 };
    const { is_team = null, is_owner = null, teamInfo } = user;
    return {
      isTeam: is_team,
      isOwner: is_owner,
      teamOwnerEmail: teamInfo?.owner,
      teamOwnerId: teamInfo?.owner_id,
    };
  }

  /** In milliseconds. */
  getDeprecatedLastSync(): number | undefined {
    return this.#records.last_sync?.date;
  }

  async setDeprecatedLastSync(date: number | undefined, answer?: string): Promise<void> {
    if (this.#records.last_sync) this.#save("last_sync", { date, answer });
  }

  /** The mark of the last answer that was saved. The service knows by it whether it was put back to an older state since. */
  getLastAnswer(): string | undefined {
    return this.#records.last_sync?.answer;
  }

  getSettings(): UserSettings | undefined {
    return this.#records.user_settings;
  }

  async setSettings(settings: UserSettings): Promise<void> {
    if (!this.isSyncingKeys()) this.#save("last_sync", { areKeysBehind: true });
    this.#save("user_settings", settings);
  }

  /** Whether the settings have come with a sync that has not ended, and so have not been applied. */
  areSettingsNew(): boolean {
    return this.#records.last_sync?.areSettingsNew === true;
  }

  async setSettingsNew(areSettingsNew: boolean): Promise<void> {
    if (this.#records.last_sync) this.#save("last_sync", { areSettingsNew });
  }

  isSyncingKeys(): boolean {
    return this.#records.user_settings?.synchronize_key === true;
  }

  /** Whether key sync has been off since this device last pulled all keys. On disk, as that pull can fail. */
  areKeysBehind(): boolean {
    return !this.isSyncingKeys() || this.#records.last_sync?.areKeysBehind === true;
  }

  async setKeysCaughtUp(): Promise<void> {
    if (this.#records.last_sync) this.#save("last_sync", { areKeysBehind: false });
  }

  /** Whether this device alone syncs no keys, in an account that does. Its settings then say so, too. */
  areKeysHeldBack(): boolean {
    return this.#records.last_sync?.areKeysHeldBack === true;
  }

  async setKeysHeldBack(areKeysHeldBack: boolean): Promise<void> {
    if (this.#records.last_sync) this.#save("last_sync", { areKeysHeldBack });
  }

  async clearData(): Promise<void> {
    this.#table?.clear();
    this.#records = {};
  }

  get #opened(): Table {
    invariant(this.#table);
    return this.#table;
  }

  #load(): void {
    this.#records = Object.fromEntries(this.#opened.getAll().map((record) => [record.local_id, record]));
  }

  /** Writes to disk first, so that memory never holds a value that could not be written. */
  #save(name: Name, changes: Fields): void {
    const record = { ...defaults[name], ...this.#records[name], ...changes, local_id: name };
    this.#opened.put(record);
    this.#records = { ...this.#records, [name]: record };
  }
}
