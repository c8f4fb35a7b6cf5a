import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { updateSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { globalColorSchemeName, receiveColorScheme } from "#shared/state/terminal-settings.ts";
import type { UserSettings } from "../storage/local-tables/settings-collection.ts";

type SettingsChange = UserSettings & { color_scheme?: string };

/** The account-wide settings that were changed here and have not been sent yet. */
export function pendingSettings({ globalTerminalSettings }: RootState): Partial<SettingsChange> | undefined {
  const { colorScheme, colorSchemeAwaitsSynchronization } = globalTerminalSettings;
  return colorSchemeAwaitsSynchronization ? { color_scheme: colorScheme } : undefined;
}

/** Applies the settings with which the service responded to the sent changes. */
export function* applySettings(settings: SettingsChange, sent?: Partial<SettingsChange>): Workflow {
  yield* put(updateSyncKeysAndIdentities(settings.synchronize_key === true));
  const { color_scheme } = settings;
  const current = yield* select(globalColorSchemeName);
  // A choice made while the request was in flight is kept for the next sync.
  const isChosenSince = sent?.color_scheme !== undefined && sent.color_scheme !== current;
  if (color_scheme && !isChosenSince) yield* put(receiveColorScheme(color_scheme));
}
