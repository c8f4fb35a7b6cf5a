import { combineReducers, type Reducer, type StateFromReducersMapObject } from "@reduxjs/toolkit";
import { hasAnalyticsService } from "./analytics-service.ts";
import { apiCertificate } from "./api-certificate.ts";
import { app } from "./app.ts";
import { appUpdate } from "./app-update.ts";
import { authorized } from "./authorized.ts";
import { avatars } from "./avatars.ts";
import { changeVaultWizards } from "./change-vault-wizards.ts";
import { clouds } from "./clouds.ts";
import { connectionFlow } from "./connection-flow.ts";
import { customerExperience } from "./customer-experience.ts";
import { dialogs } from "./dialogs.ts";
import { enterprisePlan } from "./enterprise-plan.ts";
import { entities } from "./entities.ts";
import { experiments } from "./experiments.ts";
import { grantAccess } from "./grant-access.ts";
import { history } from "./history.ts";
import { identitySuggestions } from "./identity-suggestions.ts";
import { inAppMessages } from "./in-app-messages.ts";
import { keyloom } from "./keyloom.ts";
import { layout } from "./layout.ts";
import { lifecycle, rehydrate } from "./lifecycle.ts";
import { localTerminalPath } from "./local-terminal-path.ts";
import { localhost } from "./localhost.ts";
import { multiKey } from "./multi-key.ts";
import { multiplayer } from "./multiplayer.ts";
import { nativeTheme } from "./native-theme.ts";
import { navigation } from "./navigation.ts";
import { onboardings } from "./onboardings.ts";
import { type PersistedState, persistedKeys } from "./persisted-keys.ts";
import { portForwardings } from "./port-forwardings.ts";
import { presence } from "./presence.ts";
import { quickConnectSettings } from "./quick-connect-settings.ts";
import { reconnect } from "./reconnect.ts";
import { runSnippet } from "./run-snippet.ts";
import { sftp } from "./sftp.ts";
import { shortcuts } from "./shortcuts.ts";
import { sidepanel } from "./sidepanel.ts";
import { snacks } from "./snacks.ts";
import { sorting } from "./sorting.ts";
import { stats } from "./stats.ts";
import { syncReducer as sync } from "./sync.ts";
import { tabs } from "./tabs.ts";
import { tagsFilter } from "./tags-filter.ts";
import { terminalConnection } from "./terminal-connection.ts";
import { terminalHistory } from "./terminal-history.ts";
import { terminalSearch } from "./terminal-search.ts";
import { globalTerminalSettings } from "./terminal-settings.ts";
import { terminalShell } from "./terminal-shell.ts";
import { terminalRecords } from "./terminals.ts";
import { initialTerminalsState, type TerminalsState } from "./terminals-state.ts";
import { terminalTheme } from "./theme-usages.ts";
import { ui } from "./ui.ts";
import { user } from "./user.ts";
import { vaultKeyloomProfiles } from "./vault-keyloom-profiles.ts";
import { vault } from "./vaults.ts";
import { vaultsManagement } from "./vaults-management.ts";
import { windows } from "./windows.ts";
import { workspaces } from "./workspaces.ts";

/** A reducer for each subject of the slice. Each sees all of it, because tabs and terminals change together. */
const terminals: Reducer<TerminalsState> = (state = initialTerminalsState, action) =>
  [tabs, terminalRecords, terminalConnection, terminalShell, terminalHistory, terminalSearch].reduce(
    (current, reduce) => reduce(current, action),
    state,
  );

/** The slices that all processes replicate. State that concerns only one window stays in that window. */
const replicatedSlices = {
  apiCertificate,
  app,
  appUpdate,
  authorized,
  avatars,
  changeVaultWizards,
  clouds,
  connectionFlow,
  customerExperience,
  dialogs,
  enterprisePlan,
  entities,
  experiments,
  globalTerminalSettings,
  grantAccess,
  hasAnalyticsService,
  history,
  identitySuggestions,
  inAppMessages,
  keyloom,
  layout,
  lifecycle,
  localhost,
  localTerminalPath,
  multiKey,
  multiplayer,
  nativeTheme,
  navigation,
  onboardings,
  portForwardings,
  presence,
  quickConnectSettings,
  reconnect,
  runSnippet,
  sftp,
  shortcuts,
  sidepanel,
  snacks,
  sorting,
  stats,
  sync,
  tagsFilter,
  terminalTheme,
  terminals,
  ui,
  user,
  vault,
  vaultKeyloomProfiles,
  vaultsManagement,
  windows,
  workspaces,
};

export type RootState = StateFromReducersMapObject<typeof replicatedSlices>;

type Slices = Record<string, Reducer>;

/** The reducer of a process; a page adds its own slices. */
export function createRootReducer<Own extends Slices = Record<never, never>>(
  ownSlices: Own = {} as Own,
): Reducer<RootState & StateFromReducersMapObject<Own>> {
  const slices: Slices = { ...replicatedSlices, ...ownSlices };
  const reduce = combineReducers(slices);
  const initialState = reduce(undefined, { type: "INITIAL_STATE" });
  return ((state, action) =>
    reduce(
      rehydrate.match(action) ? restore(state, initialState, action.payload) : state,
      action,
    )) as Reducer<RootState & StateFromReducersMapObject<Own>>;
}

export const rootReducer = createRootReducer();

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/**
 * Merges each stored part over its initial value, so that a setting that is newer than the stored file gets its
 * default. Other parts are kept, because windows may already be in use.
 */
function restore<State>(state: State, initialState: Record<string, unknown>, stored: PersistedState): State {
  const restored = Object.entries(stored).flatMap(([key, value]) => {
    const initial = initialState[key];
    return key in persistedKeys && isRecord(initial) && isRecord(value)
      ? [[key, { ...initial, ...value }]]
      : [];
  });
  return { ...state, ...Object.fromEntries(restored) };
}
