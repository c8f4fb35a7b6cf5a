import type { CloudConfigFields } from "../records/cloud-config.ts";
import type { GroupFields } from "../records/group.ts";
import { createAction, createLocalAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

/** Pulls a group's hosts from its cloud account now; with `withBackendSync` a sync of the vaults follows. */
export const syncGroupWithCloud = createRequest<{ group: GroupFields; withBackendSync?: boolean }>(
  "SYNC_GROUP_WITH_CLOUD",
);
/** Pulls the hosts of every cloud group now. */
export const instantCloudsSync = createRequest("INSTANT_CLOUDS_SYNC");
/** Succeeds when the provider accepts the credentials; a failure carries the provider's message. */
export const checkCloudCredentials = createRequest<CloudConfigFields, void>("CHECK_CLOUD_CREDENTIALS");

export const setFailedGroupSyncWithCloud = createAction<{ group: GroupFields; errorMessage: string }>(
  "SET_FAILED_GROUP_SYNC_WITH_CLOUD",
);
export const removeFailedGroupSyncWithCloud = createAction<GroupFields>(
  "REMOVE_FAILED_GROUP_SYNC_WITH_CLOUD",
);
/** A pull has stored its hosts. */
export const cloudEntitiesResolved = createAction("CLOUD_ENTITIES_RESOLVED");
/** The group has been saved with other credentials than it had, and they are complete. */
export const cloudCredentialsSaved = createLocalAction<GroupFields>("CLOUD_CREDENTIALS_SAVED");
