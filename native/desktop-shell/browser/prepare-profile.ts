import { mkdirSync, readFileSync, readlinkSync, rmSync, statSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { attempt } from "#shared/result.ts";

/** Where a browser that ran without these preferences has left titles and form text. */
const traces = ["History", "Top Sites", "Web Data"].flatMap((name) => [name, `${name}-journal`]);

/**
 * Sets a profile up so that it keeps neither the titles of windows, which name the user's hosts, nor what is typed
 * into forms. Only pages of the given origin may learn this computer's addresses in its networks, which sharing a
 * terminal needs. Call it while no browser runs on the profile.
 */
export function prepareProfile(profileFolder: string, ownOrigin: string): void {
  removeForeignLock(profileFolder);
  const folder = join(profileFolder, "Default");
  mkdirSync(folder, { recursive: true, mode: 0o700 });

  const file = join(folder, "Preferences");
  const stored = readPreferences(file);
  const preferences = {
    ...stored,
    history: { ...stored.history, saving_disabled: true },
    // With the addresses, it also stops remembering single fields.
    autofill: { ...stored.autofill, profile_enabled: false, credit_card_enabled: false },
    credentials_enable_service: false,
    webrtc: { ...stored.webrtc, local_ips_allowed_urls: [ownOrigin] },
  };
  writeFileSync(file, JSON.stringify(preferences), { mode: 0o600 });

  // No preference stops it from saving its open pages, but a file in place of their folder does.
  const sessions = join(folder, "Sessions");
  if (statSync(sessions, { throwIfNoEntry: false })?.isFile()) return;
  for (const name of [...traces, "Sessions"]) rmSync(join(folder, name), { recursive: true, force: true });
  writeFileSync(sessions, "");
}

/**
 * A browser that was killed leaves a lock with its computer's name. If that has changed, as in a new container or in a
 * copied folder, the next browser would ask the user whether another computer still uses the profile.
 */
function removeForeignLock(profileFolder: string): void {
  const lock = join(profileFolder, "SingletonLock");
  const holder = attempt(() => readlinkSync(lock));
  if (holder.ok && holder.value.replace(/-\d+$/, "") !== hostname()) rmSync(lock);
}

function readPreferences(file: string): Record<string, object | undefined> {
  try {
    return Object(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    // The browser would start anew from a missing or damaged file, too.
    return {};
  }
}
