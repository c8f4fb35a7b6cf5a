/*
 * Keeps a list of migration names in the device's local storage. Each call reads the stored list
 * afresh, so separate instances see the same state.
 */
import { LocalStorage } from "#shared/device-settings/local-storage.ts";

type MigrationName = "secureData" | "keyStoreCleanup" | "snapLocalKey";

/** Records which one-off migrations this device has completed. */
export class MigrationLog {
  addMigration(name: MigrationName): void {
    const done = this.getMigrationsAll();
    // Adding a name twice leaves the list unchanged.
    if (!done.includes(name)) LocalStorage.setMigrationLog([...done, name]);
  }

  getMigrationsAll(): string[] {
    // Before the first migration nothing is stored, which counts as an empty list.
    return LocalStorage.getMigrationLog() ?? [];
  }

  hasMigration(name: MigrationName): boolean {
    return this.getMigrationsAll().includes(name);
  }

  /**
   * Arrow functions keep `this` when they are passed on as callbacks.
   */
  addSecureDataMigration = () => this.addMigration("secureData");
  hasSecureDataMigration = () => this.hasMigration("secureData");
  addKeyStoreCleanupMigration = () => this.addMigration("keyStoreCleanup");
  hasKeyStoreCleanupMigration = () => this.hasMigration("keyStoreCleanup");
  addSnapLocalKeyMigration = () => this.addMigration("snapLocalKey");
  hasSnapLocalKeyMigration = () => this.hasMigration("snapLocalKey");
}
