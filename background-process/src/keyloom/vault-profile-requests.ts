import { buffers } from "redux-saga";
import { actionChannel, fork, select, take } from "typed-redux-saga";
import { attemptRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import type { MemberKeyloomProfile } from "#shared/cloud/keyloom.ts";
import { HttpError } from "#shared/errors.ts";
import { attemptAsync, isOk } from "#shared/result.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  fetchVaultKeyloomProfiles,
  syncVaultsKeyloomProfiles,
  vaultKeyloomProfilesSelector,
} from "#shared/state/vault-keyloom-profiles.ts";
import { allVaultsSelector, setVaults } from "#shared/state/vaults.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import { failure } from "./keyloom-failures.ts";

/** Serves the requests for the Keyloom profiles of vaults' members. */
export function* serveVaultProfileRequests(api: CloudApi): Workflow {
  async function fetchProfiles(vaultId: number): Promise<[number, MemberKeyloomProfile[]]> {
    try {
      return [vaultId, await api.getVaultKeyloomProfiles(vaultId)];
    } catch (error) {
      if (error instanceof HttpError && error.status === 404) return [vaultId, []];
      throw error;
    }
  }

  yield* serveRequests(
    fetchVaultKeyloomProfiles,
    ({ vaultId }) => fetchProfiles(vaultId),
    failure("Unable to fetch Keyloom profiles"),
  );
  yield* serveRequests(syncVaultsKeyloomProfiles, async ({ vaults }) => {
    const answers = await Promise.all(vaults.map(({ id }) => attemptAsync(() => fetchProfiles(id))));
    return { vaults, data: answers.filter(isOk).map(({ value }) => value) };
  });
  yield* fork(followVaults);
}

/** Fetches the profiles whenever the list of vaults was set, one round at a time. Without vaults none is left. */
function* followVaults(): Workflow {
  const loads = yield* actionChannel(setVaults.match, buffers.sliding(1));
  while (true) {
    yield* take(loads);
    const state: RootState = yield* select();
    const vaults = allVaultsSelector(state).flatMap(({ id }) => (id ? { id } : []));
    if (vaults.length === 0 && vaultKeyloomProfilesSelector(state).length === 0) continue;
    yield* attemptRequest(syncVaultsKeyloomProfiles, { vaults });
  }
}
