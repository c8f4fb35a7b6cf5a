import { call, put, select } from "typed-redux-saga";
import type { UserProfile } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { type KeyloomCombinedData, noKeyloomData } from "#shared/records/keyloom-data.ts";
import { attemptAsync } from "#shared/result.ts";
import { storeKeyloomData } from "#shared/state/keyloom.ts";
import { userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { publishChange } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";
import type { Enclave } from "./hardware-passkeys.ts";
import type { OpenedIdentity } from "./keyloom-service.ts";
import type { KeyloomSync } from "./keyloom-sync.ts";

/** What the Keyloom workflows work with. */
export interface KeyloomParts {
  facade: ApiFacade;
  calls: KeyloomSync;
  enclave: Enclave;
}

/** Makes a call for the signed-in user. */
export function* callAsUser<Body, Answer>(
  operation: (user: UserProfile, body: Body) => Promise<Answer>,
  body: NoInfer<Body>,
): Workflow<Answer> {
  const user = yield* select(userSelector);
  return (yield* call(() => operation(user, body))) as Answer;
}

/** Gives the windows what the database holds at this moment. */
export function* publishKeyloom({ calls }: KeyloomParts): Workflow<{ data: KeyloomCombinedData }> {
  const data = calls.repository.getCombinedData();
  yield* put(storeKeyloomData(data));
  return { data };
}

/** Fetches the identity and brings the state up to date with it. */
export function* refreshKeyloom(parts: KeyloomParts): Workflow<OpenedIdentity | undefined> {
  const { identity, isGone } = yield* callAsUser(parts.calls.fetchKeyloom, undefined);
  if (isGone) yield* cleanUpKeyloomData(parts);
  else if (identity) yield* publishKeyloom(parts);
  return identity;
}

/** Follows an identity's end, once the call that told of it has emptied the database. It does not fail. */
export function* cleanUpKeyloomData({ facade }: KeyloomParts): Workflow {
  const store = facade.store as Store;
  yield* put(storeKeyloomData(noKeyloomData));
  const cleared = yield* call(() =>
    attemptAsync(() => store.changeRecords(() => store.identitiesRepository.clearKeyloomModes())),
  );
  if (cleared.ok) yield* publishChange(store);
  else logger.exception("Failed to clear Keyloom mode from identities", cleared.error);
}
