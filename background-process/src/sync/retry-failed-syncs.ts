import { delay, put, race, take } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { CloudStatus } from "#shared/cloud/operations.ts";
import { failureOf, hasStatus } from "#shared/failure.ts";
import { syncHistory } from "#shared/state/history.ts";
import { type SyncFailure, sync, syncOnPushNotification } from "#shared/state/sync.ts";
import type { ApiFacade } from "../account/api-facade.ts";

const FIRST_MS = 15_000;
const LONGEST_MS = 10 * 60 * 1000;

/** Every request that ends so asks the user for something, and what they do about it leads to a sync by itself. */
const needsUser = (failure: unknown) => hasStatus(failure, 401, CloudStatus.accessBlocked);

/** After a failure, nothing else may cause a sync for hours: so another one follows, less and less often. */
export function* retryFailedSyncs(
  facade: Pick<ApiFacade, "isLoggedOut">,
  { firstMs = FIRST_MS } = {},
): Workflow {
  let pause = firstMs;
  while (true) {
    // A sync ends with that of the history.
    const outcome: Action = yield* take([
      sync.failure,
      syncOnPushNotification.failure,
      syncHistory.failure,
      syncHistory.success,
      logout.success,
    ]);
    // A sync that another device has caused can fail before it begins. If it fails later, `sync.failure` comes first.
    const hasNotBegun = syncOnPushNotification.failure.match(outcome);
    const hasFailed = hasNotBegun || sync.failure.match(outcome) || syncHistory.failure.match(outcome);
    if (!hasFailed) pause = firstMs;
    const isOver = !hasFailed || failureOf<SyncFailure>(outcome.payload).wasCancelled;
    if (isOver || needsUser(outcome.payload)) continue;

    // Without the random part, all devices would come back to a busy service at once.
    const waiting = delay(pause * (1 + Math.random()));
    const { isDue } = yield* race({ isDue: waiting, isReplaced: take([sync.request, logout.success]) });
    // Whatever else has asked for a sync starts anew: many edits during a failure must not prolong it.
    pause = isDue ? Math.min(pause * 2, LONGEST_MS) : firstMs;
    if (!isDue || facade.isLoggedOut()) continue;
    yield* put(hasNotBegun ? syncOnPushNotification.request(undefined) : sync.request("does-not-block-ui"));
  }
}
