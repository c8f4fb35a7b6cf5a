import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { WELCOME_FLOW_SEEN_AT } from "#shared/device-settings/welcome-flow.ts";
import { WHATS_NEW_SEEN } from "#shared/device-settings/whats-new.ts";
import { StateFile } from "../background-process/src/persisted-state/state-file.ts";

/**
 * Makes a fresh profile look like that of a user who has been through the welcome flow, has closed the terminal's side
 * panel, and has logged out since.
 */
export function markAsWelcomed(userDataPath: string): void {
  mkdirSync(userDataPath, { recursive: true, mode: 0o700 });
  if (!existsSync(join(userDataPath, "application-state")))
    new StateFile(userDataPath).save({ sidepanel: { visible: false } });

  const file = join(userDataPath, "device-settings.json");
  if (existsSync(file)) return;
  const settings = { [WELCOME_FLOW_SEEN_AT]: JSON.stringify(new Date()), [WHATS_NEW_SEEN]: "true" };
  writeFileSync(file, JSON.stringify(settings), { mode: 0o600 });
}
