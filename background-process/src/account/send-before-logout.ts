import { join } from "node:path";
import { call, delay, race, select, take } from "typed-redux-saga";
import type { UnsentData } from "#shared/actions/account.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { ACCOUNT_RESET } from "#shared/cloud/operations.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { failureOf, hasStatus, refusalOf } from "#shared/failure.ts";
import { OPENED_FILES_FOLDER } from "#shared/files/files-module.ts";
import { findOpenedFiles } from "#shared/node/opened-file-origins.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { attemptAsync, type Result } from "#shared/result.ts";
import { upsertHistoryEntities } from "#shared/state/entities.ts";
import { syncHistory } from "#shared/state/history.ts";
import { type SyncFailure, sequentialSync, sync } from "#shared/state/sync.ts";
import { userSelector } from "#shared/state/user.ts";
import type { StoredRow } from "../storage/collections/sync-model.ts";
import { findHolders } from "../storage/relations/holders.ts";
import type { SyncedCollectionName } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";
import type { ApiFacade } from "./api-facade.ts";
import { getDeviceToken } from "./device-info.ts";

/** How long the windows get to close their terminals, and the service hosts to write the recordings to their ends. */
const CLOSING_MS = 15_000;

type Matches = (row: StoredRow) => boolean;

/** The kinds of records that users know by name. The others are parts of these. */
const kinds: [name: SyncedCollectionName, singular: string, plural: string, matches?: Matches][] = [
  ["hosts", "host", "hosts"],
  ["groups", "group", "groups"],
  ["ssh_keys", "key", "keys"],
  ["identities", "identity", "identities", ({ is_visible }) => is_visible === true],
  ["snippets", "snippet", "snippets"],
  ["pf_rules", "port forwarding rule", "port forwarding rules"],
  ["known_hosts", "known host", "known hosts"],
];

/** How long the service may take to say whether the account still exists. */
const ANSWER_MS = 3000;

/**
 * Sends what only this device has, and waits for the recordings of the terminals, which the windows close on the same
 * request. Resolves to what is still unsent, whatever the reason.
 */
export function* sendBeforeLogout(facade: ApiFacade): Workflow<UnsentData> {
  yield* race({ closed: call(untilSessionsEnd, facade), tooLate: delay(CLOSING_MS) });
  const { account } = yield* race({ account: call(findAccount, facade), tooLate: delay(ANSWER_MS) });
  if (account === "gone") return countUnsent(facade, true);
  // Only a sync tells whether the service was put back from a backup, and lacks what this device has sent.
  if ((account === "there" || countUnsent(facade).length > 0) && !facade.isLoggedOut()) {
    const sent = yield* sendRecords();
    // A service that is away is not waited for a second time.
    if (!sent.ok && !failureOf(sent.error).status) return countUnsent(facade);
    yield* attemptRequest(syncHistory, undefined);
    const profile = yield* select(userSelector);
    yield* call(() => facade.uploadSessionLogs(profile));
  }
  return countUnsent(facade);
}

/** Replaces a running sync, which may be waiting for a service that is silent. */
function* sendRecords(): Workflow<Result<unknown>> {
  const sent = yield* attemptRequest(sync, "does-not-block-ui");
  const isReplaced = !sent.ok && failureOf<SyncFailure>(sent.error).wasCancelled;
  return isReplaced ? yield* attemptRequest(sequentialSync, "does-not-block-ui") : sent;
}

function* untilSessionsEnd({ store }: ApiFacade): Workflow {
  while (store.historyRepository.hasOpenSessions()) yield* take(upsertHistoryEntities);
}

/** After a reset, this device may hold the only copy of everything. */
async function findAccount({ auth, api, settings }: ApiFacade): Promise<"there" | "gone" | "unknown"> {
  const profile = await attemptAsync(() => auth.fetchUserProfile());
  if (profile.ok) return "there";
  if (!hasStatus(profile.error, 401)) return "unknown";
  if (refusalOf(profile.error, "detail") === ACCOUNT_RESET) return "gone";
  // A device that has not remembered the password has no session to ask with.
  const asked = {
    email: settings.getDeprecatedUserStr() ?? "",
    purpose: "log-in" as const,
    // On another service than before, the user may have a new account, which has nothing from here.
    device_token: getDeviceToken(),
  };
  const isFree = (await attemptAsync(() => api.checkEmailAvailable(asked))).ok;
  return isFree ? "gone" : "unknown";
}

function countUnsent({ store, settings }: ApiFacade, isAccountGone = false): UnsentData {
  const { collections } = store;
  const options = { syncKeysAndIdentities: settings.isSyncingKeys() };
  // A team has ended with its owner's account.
  const { isOwner } = settings.getDeprecatedUserTeamStatus();
  const named = kinds
    .map(([name, singular, plural, matches = () => true]) => {
      const collection = collections[name];
      const own = collection.models.filter(
        ({ attributes }) => matches(attributes) && (isOwner || vaultKeyOf(attributes) === null),
      );
      const count = isAccountGone ? own.toArray().length : collection.countUnsent(options, matches);
      return { count, singular, plural };
    })
    .filter(({ count }) => count > 0);
  // With an unsent host, its login is lost, too.
  const logins = isAccountGone ? 0 : collections.identities.countUnsent(options, isLoginOfSentOwner(store));
  const recordings = store.historyRepository.countUnsentLogs();
  // The log-out erases them, too. Their panels can still send them, but those of an earlier run are only in that folder.
  const openedFiles = join(getEnvironment().userDataPath, OPENED_FILES_FOLDER);
  const edits = findOpenedFiles(openedFiles).filter(
    ({ isUnsent, hasOthersBeside }) => isUnsent || hasOthersBeside,
  ).length;
  const others = named.length + logins > 0 ? 0 : store.syncApiService.countUnsent(options);
  return [
    ...named,
    { count: logins, singular: "login of a host", plural: "logins of hosts" },
    { count: others, singular: "change", plural: "changes" },
    { count: recordings, singular: "session recording", plural: "session recordings" },
    {
      count: edits,
      singular: `edited file of a host in "${openedFiles}"`,
      plural: `edited files of hosts in "${openedFiles}"`,
    },
  ].filter(({ count }) => count > 0);
}

/** For an identity that was typed into a host or group which the account has as it is. */
function isLoginOfSentOwner({ collections }: Store): Matches {
  return (row) => {
    const login = row.is_visible ? undefined : collections.identities.findById(row);
    const owners = login ? findHolders(collections, login) : [];
    return owners.length > 0 && owners.every((owner) => !owner.isDelayed());
  };
}
