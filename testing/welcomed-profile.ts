import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { WELCOME_FLOW_SEEN_AT } from "#shared/device-settings/welcome-flow.ts";
import { WHATS_NEW_SEEN } from "#shared/device-settings/whats-new.ts";

/** Makes a fresh profile look like that of a user who has been through the welcome flow and has logged out since. */
export function markAsWelcomed(userDataPath: string): void {
  const file = join(userDataPath, "device-settings.json");
  if (existsSync(file)) return;
  mkdirSync(userDataPath, { recursive: true, mode: 0o700 });
  writeFileSync(
    file,
    JSON.stringify({ [WELCOME_FLOW_SEEN_AT]: JSON.stringify(new Date()), [WHATS_NEW_SEEN]: "true" }),
    {
      mode: 0o600,
    },
  );
}
