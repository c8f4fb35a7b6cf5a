/*
 * Runs the migration against a keyring on a session bus, once for each row of a table of device
 * states. Every pass first puts settings and both key-store entries into the row's state, because
 * the rows share them, then migrates and compares both entries.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { keytar } from "#native/keytar/keytar.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { startSessionBus } from "#testing/key-store.ts";
import { migrateKeychainFromWebsiteToMAS } from "./migrate-keychain-to-app-store.ts";

/**
 * Omitted fields stand for the usual case: an App Store installation that is marked ready and has
 * no key in that place.
 */
interface Device {
  installSource?: "Website";
  isReady?: false;
  inSettings?: string;
  ofWebsite?: string;
  ofAppStore?: string;
}

test("an installation from the App Store takes over the key of the one before it, and overwrites none", async (t) => {
  const bus = await startSessionBus(t);
  await bus.startKeyring();
  Object.assign(process.env, bus.environment);
  const keep = (service: string, key: string | undefined) =>
    key ? keytar.setPassword(service, "localKey", key) : keytar.deletePassword(service, "localKey");

  // The second row yields "settings" because a key in the settings goes before the website's
  // entry. In the third, the existing "own" entry means that no migration is due.
  const cases: [Device, key: string | null][] = [
    [{ ofWebsite: "website" }, "website"],
    [{ ofWebsite: "website", inSettings: "settings" }, "settings"],
    [{ ofWebsite: "website", inSettings: "settings", ofAppStore: "own" }, "own"],
    [{}, null],
    [{ ofWebsite: "website", isReady: false }, null],
    [{ inSettings: "settings", installSource: "Website" }, null],
  ];
  for (const [device, key] of cases) {
    const { installSource = "App Store", isReady = true, inSettings, ofWebsite, ofAppStore } = device;
    useTestEnvironment(t, { platform: "mac", installSource });
    // A row with `isReady: false` relies on this removal alone, as nothing below sets the flag to
    // false.
    for (const name of ["localKey", "local_key_is_ready"] as const) LocalStorage.removeItem(name);
    if (isReady) LocalStorage.setLocalKeyIsReady();
    if (inSettings) LocalStorage.setLocalKey(inSettings);
    await keep("vellmar", ofWebsite);
    await keep("vellmar (MAS)", ofAppStore);
    await migrateKeychainFromWebsiteToMAS();
    assert.equal(await keytar.getPassword("vellmar (MAS)", "localKey"), key, JSON.stringify(device));
    // The key is copied, not moved: the website's entry must stay as it was.
    assert.equal(await keytar.getPassword("vellmar", "localKey"), ofWebsite ?? null);
  }
});
