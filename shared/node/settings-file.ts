import { readFileSync, renameSync } from "node:fs";
import { open, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { DEVICE_SETTING_CHANNEL, DEVICE_SETTINGS_MODULE } from "../channels.ts";
import type { DeviceSettings, SavedSettings, SettingChange } from "../device-settings/device-settings.ts";
import { isSecretSetting } from "../device-settings/secret-settings.ts";
import { hasCode } from "../failure.ts";
import type { Link } from "../link/link.ts";
import { logger } from "../logger/logger.ts";

const FILE_NAME = "device-settings.json";
/** Of the name under which a file that cannot be read is put aside. The time follows. */
export const DAMAGED_SETTINGS_PREFIX = `${FILE_NAME}.damaged-`;

/** Stores the device settings in one file; only for the main process. The file is replaced atomically. */
export class SettingsFile implements SavedSettings {
  readonly #path: string;
  readonly #settings: DeviceSettings;
  #isOutdated = false;
  #writing: Promise<void> | undefined;

  constructor(folder: string, settings: DeviceSettings) {
    this.#path = join(folder, FILE_NAME);
    this.#settings = settings;
    settings.fill(readSettings(this.#path), this);
    settings.onChange(() => {
      this.#isOutdated = true;
      this.saved().catch((error) => logger.exception("The device settings could not be written", error));
    });
  }

  /** Returns the settings that a process starts with. Every later change follows on its link. */
  share(link: Link, isPage: boolean): Record<string, string> {
    const isShared = (key: string) => !isPage || !isSecretSetting(key);
    let isConfirmation = false;
    const stop = this.#settings.onChange((change) => {
      if (isShared(change.key)) link.emit(DEVICE_SETTING_CHANNEL, { ...change, isConfirmation });
    });
    void link.closed.then(stop);
    link.on<SettingChange>(DEVICE_SETTING_CHANNEL, (change) => {
      if (!isShared(change.key)) throw new Error("A page tried to change a secret setting.");
      isConfirmation = true;
      this.#settings.change(change);
      isConfirmation = false;
    });
    link.provide(DEVICE_SETTINGS_MODULE, { saved: () => this.saved() } satisfies SavedSettings);
    return Object.fromEntries(Object.entries(this.#settings.getTexts()).filter(([key]) => isShared(key)));
  }

  async saved(): Promise<void> {
    // The write in progress may lack the latest changes, so another may have to follow.
    while (this.#isOutdated || this.#writing) {
      this.#writing ??= this.#write().finally(() => {
        this.#writing = undefined;
      });
      await this.#writing;
    }
  }

  async #write(): Promise<void> {
    this.#isOutdated = false;
    try {
      const draft = `${this.#path}.new`;
      const file = await open(draft, "w", 0o600);
      try {
        await file.writeFile(JSON.stringify(this.#settings.getTexts()));
        await file.sync();
      } finally {
        await file.close();
      }
      await rename(draft, this.#path);
    } catch (error) {
      this.#isOutdated = true;
      throw error;
    }
  }
}

function readSettings(path: string): Record<string, string> {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    // Any other failure stops the start, because continuing would overwrite a file that is merely inaccessible.
    if (hasCode(error, "ENOENT")) return {};
    throw error;
  }
  try {
    const entries = Object.entries(JSON.parse(text));
    return Object.fromEntries(
      entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    );
  } catch (error) {
    logger.exception("The device settings could not be read; they are kept aside", error);
    renameSync(path, join(dirname(path), `${DAMAGED_SETTINGS_PREFIX}${Date.now()}`));
    return {};
  }
}
