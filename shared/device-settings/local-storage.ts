/*
 * Gives names and types to the texts in deviceSettings. Calls go through three small wrappers; on
 * top of them lie JSON variants, which serialize on writing and parse on reading, and "take"
 * variants, which also remove what they read. A setting must be read in the form in which it was
 * written, as plain text or as JSON, because nothing in the store tells the two apart. Everything
 * is synchronous, and a caller that needs a value to be on disk has to await
 * deviceSettings.saved() itself.
 */
import { deviceSettings } from "./device-settings.ts";
import type { CredentialName } from "./secret-settings.ts";

/**
 * The arrow functions keep deviceSettings as the receiver. Its methods use private fields and
 * would throw if they were passed on detached.
 */
const getItem = (key: string) => deviceSettings.getItem(key);
const setItem = (key: string, text: string) => deviceSettings.setItem(key, text);
const removeItem = (key: string) => deviceSettings.removeItem(key);

/**
 * Gives null for an absent or empty text, on which JSON.parse would throw. Other text that isn't
 * JSON does throw. Value is only the caller's claim; the parsed result isn't checked against it.
 */
function getJsonItem<Value>(key: string): Value | null {
  const text = getItem(key);
  return text ? JSON.parse(text) : null;
}

/**
 * The value must not be undefined: JSON.stringify gives no text for it, and setItem would store
 * the word "undefined", which can't be parsed again.
 */
const setJsonItem = (key: string, value: unknown) => setItem(key, JSON.stringify(value));

/**
 * The text has to be read before it is removed. A second call gives null.
 */
function takeItem(key: string): string | null {
  const text = getItem(key);
  removeItem(key);
  return text;
}

/**
 * Parsing comes before removal, so a text that can't be parsed throws and stays stored.
 */
function takeJsonItem<Value>(key: string): Value | null {
  const value = getJsonItem<Value>(key);
  removeItem(key);
  return value;
}

/**
 * The form that OpenSSH uses in known_hosts: "h" with port 22 or none stays "h", while port 2222
 * gives "[h]:2222".
 */
const hostHashKey = (address: string, port?: number) =>
  port === undefined || port === 22 ? address : `[${address}]:${port}`;

/** Fingerprints of host keys by `hostHashKey`, from before known hosts were records. */
type KnownHostMap = Record<string, string>;

export const OLDER_KNOWN_HOSTS_KEY = "hosts_keys";
const LOGIN_PLACES_KEY = "login_places";

/**
 * Takes a key already made by hostHashKey. The hosts are one JSON text, so removing one entry
 * rewrites them all; without stored hosts, nothing is written.
 */
function removeKnownHost(key: string): void {
  const hosts = getJsonItem<KnownHostMap>(OLDER_KNOWN_HOSTS_KEY);
  if (!hosts) return;
  delete hosts[key];
  setJsonItem(OLDER_KNOWN_HOSTS_KEY, hosts);
}

/** Typed access to the device settings: the few values that belong to this device and to no record. */
export const LocalStorage = {
  getItem,
  getJsonItem,
  setItem,
  setJsonItem,
  removeItem,
  takeItem,
  takeJsonItem,
  hostHashKey,

  takeColorScheme: () => takeJsonItem<unknown>("settings"),
  takeFontSize: () => takeJsonItem<number>("settings_font_size"),
  // Plain text, unlike its neighbours: a name such as Mono is not valid JSON.
  takeFontFamily: () => takeItem("settings_font_family"),
  takeDarkMode: () => takeJsonItem<boolean>("dark_mode"),

  setAllKnownHosts: (hosts: KnownHostMap) => setJsonItem(OLDER_KNOWN_HOSTS_KEY, hosts),
  getAllKnownHosts: () => getJsonItem<KnownHostMap>(OLDER_KNOWN_HOSTS_KEY),
  clearKnownHosts() {
    removeItem(OLDER_KNOWN_HOSTS_KEY);
    removeItem(LOGIN_PLACES_KEY);
  },
  // Null both when there are no stored hosts and when this host isn't among them.
  getDeprecatedHostHashForUser(address: string, port?: number): string | null {
    return getJsonItem<KnownHostMap>(OLDER_KNOWN_HOSTS_KEY)?.[hostHashKey(address, port)] ?? null;
  },
  removeDeprecatedHostHashItem: removeKnownHost,
  removeDeprecatedHostHashForUser: (address: string, port?: number) =>
    removeKnownHost(hostHashKey(address, port)),

  getLoginPlaces: () => getJsonItem<Record<string, string>>(LOGIN_PLACES_KEY) ?? {},
  setLoginPlaces: (places: Record<string, string>) => setJsonItem(LOGIN_PLACES_KEY, places),

  setDeprecatedWelcomeScreenOpenedEventSend: () => setJsonItem("welcome_screen_open_event_send", true),
  // Tests only whether there is a text, without parsing it, so even a stored "false" would count
  // as sent.
  isDeprecatedWelcomeScreenOpenedEventSend: () => Boolean(getItem("welcome_screen_open_event_send")),

  setDeprecatedLocalhost: (host: unknown) => setJsonItem("localhost", host),
  getDeprecatedLocalhost: () => getJsonItem<unknown>("localhost"),
  removeDeprecatedLocalhost: () => removeItem("localhost"),

  // The seconds are stored and returned as text; converting them is up to the caller.
  getKeepAliveInterval: () => getItem("keep_alive_interval"),
  setKeepAliveInterval: (seconds: string) => setItem("keep_alive_interval", seconds),
  removeKeepAliveInterval: () => removeItem("keep_alive_interval"),

  getDeprecatedLastSyncVersion: () => getJsonItem<number>("last_sync_version"),
  setDeprecatedLastSyncVersion: (version: number) => setJsonItem("last_sync_version", version),
  setDeprecatedEncryptionSchema: (schema: string) => setItem("encryptionSchema", schema),

  getLocalKey: () => getJsonItem<string>("localKey"),
  setLocalKey: (key: string) => setJsonItem("localKey", key),
  getLocalKeyIsReady: () => getJsonItem<boolean>("local_key_is_ready") ?? false,
  setLocalKeyIsReady: () => setJsonItem("local_key_is_ready", true),
  getLocalKeyVault: () => getJsonItem<string>("local_key_vault"),
  setLocalKeyVault: (vault: string) => setJsonItem("local_key_vault", vault),

  // Returns the value as it was stored, still encrypted.
  getCredential: (name: CredentialName) => getJsonItem<string>(name),
  /** The value must already be encrypted. */
  setCredential: (name: CredentialName, value: string | null) => setJsonItem(name, value),
  // Deletes the setting itself. Setting a credential to null instead stores the text "null", which
  // also reads back as null.
  removeCredential: (name: CredentialName) => removeItem(name),

  getMigrationLog: () => getJsonItem<string[]>("migrationLog"),
  setMigrationLog: (names: string[]) => setJsonItem("migrationLog", names),

  wasDeprecatedSidePanelShortcutHintShown: () =>
    getJsonItem<boolean>("snippets_panel_shortcut_hint_was_shown") ?? false,

  getDeprecatedCustomBackendApiUrl: () => getJsonItem<string>("custom_backend_api_url"),
  setDeprecatedCustomBackendApiUrl: (url: string) => setJsonItem("custom_backend_api_url", url),
  resetDeprecatedCustomBackendApiUrl: () => removeItem("custom_backend_api_url"),

  /** Where the user has last logged in; empty for the program's own service. */
  getServiceOfAccount: () => getItem("service_of_account") ?? "",
  setServiceOfAccount: (address: string) => setItem("service_of_account", address),

  didDeprecatedUserSentAcquisitionChannel: () => getJsonItem<boolean>("user_init_connection"),
  setDeprecatedUserSentAcquisitionChannel: () => setJsonItem("user_init_connection", true),

  getDeprecatedDeviceHasSepSupport: () => getJsonItem<boolean>("device_has_sep_support"),
  setDeprecatedDeviceHasSepSupport: (isSupported: boolean) =>
    setJsonItem("device_has_sep_support", isSupported),

  getInitializationTimestamp: () => getJsonItem<number>("initialization_timestamp"),
  setInitializationTimestamp: (ms: number) => setJsonItem("initialization_timestamp", ms),
  getLegacyHistoriesWipedAt: () => getJsonItem<unknown>("legacy_histories_wiped_at"),
};

/** An experiment that has started on this device, and the variant it shows. */
interface StoredExperiment {
  name: string;
  value: string;
}

export const getStoredExperiments = () => getJsonItem<StoredExperiment[]>("experiments") ?? [];
/**
 * Replaces the whole list, so a caller that adds an experiment must pass the earlier ones too.
 */
export const setStoredExperiments = (experiments: StoredExperiment[]) =>
  setJsonItem("experiments", experiments);
