import { mdiCloudSyncOutline } from "@mdi/js";
import type { Dispatch } from "@reduxjs/toolkit";
import { syncGroupWithCloud } from "#shared/actions/clouds.ts";
import { Group } from "#shared/records/group.ts";
import { createPathIcon, type MenuItemRecord } from "../../kit/index.ts";

const CloudSyncIcon = createPathIcon("CloudSyncIcon", mdiCloudSyncOutline);

/** The menu entry that pulls a stored group's hosts. A failure shows as a mark on the group's card. */
export function pullFromCloudItem(dispatch: Dispatch, group: Group, canEdit: boolean): MenuItemRecord {
  return {
    name: "Pull data from cloud",
    icon: <CloudSyncIcon />,
    visible: canEdit && group.local_id !== null && group.cloud_config !== null,
    handler: () => dispatch(syncGroupWithCloud.request({ group: new Group(group), withBackendSync: true })),
  };
}
