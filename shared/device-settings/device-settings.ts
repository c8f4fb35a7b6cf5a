import { DEVICE_SETTING_CHANNEL, DEVICE_SETTINGS_MODULE } from "../channels.ts";
import type { Dispose } from "../dispose.ts";
import { Subject } from "../event-stream.ts";
import type { Link } from "../link/link.ts";

export interface SettingChange {
  key: string;
  /** Null when the setting is gone. */
  text: string | null;
}

/** What main sends. `isConfirmation` marks the receiver's own change, which now has its place in the global order. */
type AnnouncedChange = SettingChange & { isConfirmation: boolean };

export interface SavedSettings {
  /** Resolves once everything set so far is on disk. */
  saved(): Promise<void>;
}

/**
 * This process's copy of the device's key-value settings, read and written synchronously. The main process stores
 * them on disk and tells every process about every change.
 */
export class DeviceSettings {
  #texts = new Map<string, string>();
  #changes = new Subject<SettingChange>();
  #main: Link | undefined;
  #keeper: SavedSettings | undefined;
  /**
   * The number of unconfirmed changes per key. Until they are confirmed, older changes from other processes are
   * ignored.
   */
  #unconfirmed = new Map<string, number>();

  /** Takes over main's settings and follows them from now on. */
  follow(main: Link, texts: Record<string, string>): void {
    this.fill(texts, main.use<SavedSettings>(DEVICE_SETTINGS_MODULE));
    this.#main = main;
    main.on<AnnouncedChange>(DEVICE_SETTING_CHANNEL, ({ isConfirmation, ...change }) => {
      const unconfirmed = this.#unconfirmed.get(change.key) ?? 0;
      if (isConfirmation) this.#unconfirmed.set(change.key, unconfirmed - 1);
      else if (unconfirmed === 0) this.#apply(change);
    });
  }

  fill(texts: Record<string, string>, keeper: SavedSettings): void {
    this.#texts = new Map(Object.entries(texts));
    this.#keeper = keeper;
  }

  getTexts(): Record<string, string> {
    return Object.fromEntries(this.#texts);
  }

  getItem(key: string): string | null {
    return this.#texts.get(key) ?? null;
  }

  setItem(key: string, text: string): void {
    this.change({ key, text: String(text) });
  }

  removeItem(key: string): void {
    if (this.#texts.has(key)) this.change({ key, text: null });
  }

  change(change: SettingChange): void {
    this.#apply(change);
    if (!this.#main) return;
    this.#unconfirmed.set(change.key, (this.#unconfirmed.get(change.key) ?? 0) + 1);
    this.#main.emit(DEVICE_SETTING_CHANNEL, change);
  }

  /** Subscribes to every change, whichever process made it. */
  onChange(listener: (change: SettingChange) => void): Dispose {
    return this.#changes.subscribe(listener);
  }

  /**
   * Resolves once everything set so far is on disk, and rejects if it could not be written. Await it before relying
   * on a setting permanently, such as a key that encrypts data.
   */
  async saved(): Promise<void> {
    await this.#keeper?.saved();
  }

  #apply(change: SettingChange): void {
    if (change.text === null) this.#texts.delete(change.key);
    else this.#texts.set(change.key, change.text);
    this.#changes.emit(change);
  }
}

export const deviceSettings = new DeviceSettings();
