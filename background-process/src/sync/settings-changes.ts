import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { updateSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { globalColorSchemeName, receiveColorScheme } from "#shared/state/terminal-settings.ts";
import type { UserSettings } from "../storage/settings-collection.ts";

export type SettingsChange = UserSettings & { color_scheme?: string };

/** What the user has set here and his other devices do not know yet. */
export function pendingSettings({ globalTerminalSettings }: RootState): Partial<SettingsChange> | undefined {
  const { colorScheme, colorSchemeAwaitsSynchronization } = globalTerminalSettings;
  return colorSchemeAwaitsSynchronization ? { color_scheme: colorScheme } : undefined;
}

/** Takes over what the service has answered to the changes that it was sent. */
export function* applySettings(settings: SettingsChange, sent?: Partial<SettingsChange>): Workflow {
  yield* put(updateSyncKeysAndIdentities(settings.synchronize_key === true));
  const { color_scheme } = settings;
  const current = yield* select(globalColorSchemeName);
  // What was chosen while the answer was under way goes with the next one.
  const isChosenSince = sent?.color_scheme !== undefined && sent.color_scheme !== current;
  if (color_scheme && !isChosenSince) yield* put(receiveColorScheme(color_scheme));
}
