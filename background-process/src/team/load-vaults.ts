import { call, put, select, takeEvery, takeLatest } from "typed-redux-saga";
import { loggedIn, refreshUserProfile } from "#shared/actions/account.ts";
import { creatingDefaultTeamVaultKey } from "#shared/actions/keys.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { VaultList } from "#shared/cloud/team.ts";
import { hasStatus } from "#shared/failure.ts";
import { PERSONAL_VAULT_ID } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sync } from "#shared/state/sync.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import {
  selectVaults,
  setVaults,
  setVaultsLogSettings,
  setVaultsMembers,
  type VaultLogSetting,
  vaultsLoaded,
} from "#shared/state/vaults.ts";
import { responseVaultsToStoredVaults } from "#shared/vaults/vault-record.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import type { CloudApi } from "../api/cloud-api.ts";

const DEFAULT_SESSION_LOGS_ENABLED = true;

interface Options {
  selectAll?: boolean;
}

export function* watchVaultList(facade: ApiFacade): Workflow {
  yield* takeEvery(refreshUserProfile.success, () => refreshVaults(facade));
  yield* takeLatest(sync.request, () => refreshVaults(facade));
  yield* takeEvery([loggedIn, creatingDefaultTeamVaultKey], () => refreshVaults(facade, { selectAll: true }));
}

/** A failure leaves the state as it was, until the next sync. */
export function* refreshVaults(facade: ApiFacade, options: Options = {}): Workflow {
  const state: RootState = yield* select();
  // Without an account the service is not asked, and so not started.
  if (state.apiCertificate.failed || facade.isLoggedOut()) return;
  try {
    if (isTeamSelector(state)) yield* loadVaults(facade.api, options);
    else yield* resetToPersonalVault(facade.api);
  } catch {
    // The API client itself reports an ended session.
  }
}

/** Throws if the list cannot be fetched. */
export function* loadVaults(api: CloudApi, { selectAll }: Options = {}): Workflow<VaultList> {
  try {
    const list = yield* call(() => api.getAllVaults());
    yield* put(setVaults({ items: responseVaultsToStoredVaults(list.vaults) }));
    yield* put(setVaultsMembers(list.participants));
    yield* put(
      setVaultsLogSettings(buildSessionLogsSettingsPerVault(list.session_logs_settings, list.vaults)),
    );
    if (selectAll) yield* put(selectVaults("all"));
    yield* put(vaultsLoaded({ isTeamVault: true }));
    return list;
  } catch (error) {
    if (hasStatus(error, 401, 403)) yield* forgetTeamVaults();
    throw error;
  }
}

function* resetToPersonalVault(api: CloudApi): Workflow {
  yield* forgetTeamVaults();
  const { session_logs_settings: setting } = yield* call(() => api.getPersonalVaultLogSettings());
  // A team may have come meanwhile, with a list that holds this setting too.
  if (yield* select(isTeamSelector)) return;
  yield* put(setVaultsLogSettings(buildSessionLogsSettingsPerVault(setting ? [setting] : [], [])));
  yield* put(vaultsLoaded({ isTeamVault: false }));
}

function* forgetTeamVaults(): Workflow {
  yield* put(setVaults({ items: [] }));
  yield* put(setVaultsMembers([]));
  yield* put(selectVaults("all"));
}

/** The personal vault's first, then one for each vault. */
export function buildSessionLogsSettingsPerVault(
  settings: readonly VaultLogSetting[],
  vaults: readonly { id: number }[],
): VaultLogSetting[] {
  return [PERSONAL_VAULT_ID, ...vaults.map(({ id }) => id)].map((vault_id) => ({
    vault_id,
    enabled:
      settings.find((setting) => setting.vault_id === vault_id)?.enabled ?? DEFAULT_SESSION_LOGS_ENABLED,
  }));
}
