/*
 * Passes analytics requests from the store to the client, adding a cached set of system properties
 * to each. The cache is rebuilt at the start, after each successful sync and before a changed user
 * profile is handled. Connection events have their payload rebuilt first; other events send theirs
 * as it is.
 */
import { call, fork, put, select, take, takeEvery } from "typed-redux-saga";
import { setUserProfile, type UserProfile } from "#shared/actions/account.ts";
import {
  type AnalyticsProperties,
  type analytics,
  analyticsEventName,
  isAnalyticsRequest,
} from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { analyticsServiceFound } from "#shared/state/analytics-service.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sync } from "#shared/state/sync.ts";
import type { AnalyticsClient } from "./analytics-client.ts";
import {
  buildConnectionAnalyticsProperties,
  type ConnectionAnalyticsInput,
  connectionEvents,
} from "./connection-events.ts";
import { getSystemAnalyticsProperties, type SystemFacts } from "./system-properties.ts";
import { identifyUser, removeTeamGroup, setTeamGroup } from "./user-groups.ts";

/** Sends the analytics events of all processes. Without a client they are discarded. */
export function* watchAnalytics(
  client: AnalyticsClient | undefined,
  readFacts: () => Promise<SystemFacts>,
): Workflow {
  if (!client) return;
  yield* put(analyticsServiceFound());
  // Shared by the closures below and replaced as a whole, so a property that no longer applies
  // disappears with the next rebuild.
  let systemProperties: AnalyticsProperties = {};

  function* reportSystemAnalyticsProperties(): Workflow {
    const facts = yield* call(readFacts);
    // Selected after the facts have arrived, so that the state isn't older than they are.
    const state: RootState = yield* select();
    systemProperties = getSystemAnalyticsProperties(getEnvironment(), facts, state);
  }

  yield* takeEvery(isAnalyticsRequest, (request: ReturnType<typeof analytics>) => {
    const name = analyticsEventName(request);
    const toEvent = connectionEvents[name];
    const properties = toEvent
      ? toEvent(buildConnectionAnalyticsProperties(request.payload as unknown as ConnectionAnalyticsInput))
      : request.payload;
    // The event's own properties come last and win over system properties of the same name.
    client.track(name, { ...systemProperties, ...properties });
  });
  // The loop inside never ends, so it has to be forked; called directly, it would keep the lines
  // below from running.
  yield* fork(() =>
    trackOnPayloadChange<UserProfile>(
      setUserProfile.type,
      ({ account, team }) => {
        identifyUser(client, account.user_id);
        // If the account has a team but its id isn't known, the group is neither set nor removed.
        if (account.team) setTeamGroup(client, team?.id);
        else removeTeamGroup(client);
      },
      reportSystemAnalyticsProperties,
    ),
  );
  yield* takeEvery(sync.success.type, reportSystemAnalyticsProperties);
  // The watchers are already running by now, so events that arrive during this first read are
  // still sent, though without system properties.
  yield* reportSystemAnalyticsProperties();
}

/** Calls the handler with an action's payload, unless it equals the previous payload. */
function* trackOnPayloadChange<Payload>(
  pattern: string,
  handler: (payload: Payload) => void,
  prepare: () => Workflow,
): Workflow {
  let last: Payload | undefined;
  while (true) {
    const { payload }: Action<Payload> = yield* take(pattern);
    // A profile that is set again with equal content causes neither a rebuild nor a call to the
    // client.
    if (deepEqual(payload, last)) continue;
    last = payload;
    // Runs first, so the system properties are fresh when the handler identifies the user.
    yield* prepare();
    handler(payload as Payload);
  }
}
