/*
 * Provides the two actions of the device list. Making passkeys anew is dispatched without waiting
 * for an outcome, while a log-out is awaited, and its row is kept in state for as long as it runs.
 */
import { useState } from "react";
import { useDispatch } from "react-redux";
import { logoutDevice } from "#shared/actions/account.ts";
import { fetchKeyloom, regenerateKeyloomPasskeys } from "#shared/actions/keyloom.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import type { DeviceRow } from "#shared/state/keyloom-devices.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";

/** Makes this device's passkeys anew. Its row shows how that goes. */
export function useRegenerateDevicePasskeys(): () => void {
  const dispatch = useDispatch();
  const { wizard_id } = useKeyloomAnalytics();
  return () => void dispatch(regenerateKeyloomPasskeys.request({ wizard_id }));
}

/** Logs another device out. After a failure its row simply stays. */
export function useLogoutKeyloomDevice() {
  const runner = useWorkflows();
  const [deviceInProgress, setDeviceInProgress] = useState<DeviceRow>();
  return {
    deviceInProgress,
    async request(row: DeviceRow): Promise<void> {
      setDeviceInProgress(row);
      await attemptAsync(async () => {
        await dispatchRequest(runner, logoutDevice, row.device);
        // Fetched only after the log-out has succeeded, so that the list catches up with it.
        await dispatchRequest(runner, fetchKeyloom, undefined);
      });
      // Reached after a failure too, because `attemptAsync` doesn't throw; otherwise the button
      // would stay busy.
      setDeviceInProgress(undefined);
    },
  };
}
