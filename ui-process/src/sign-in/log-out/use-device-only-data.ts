import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { type DeviceOnlyData, findDeviceOnlyData } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";

/** Undefined until the background process has answered. Asks again whenever the records change. */
export function useDeviceOnlyData(): DeviceOnlyData | undefined {
  const runner = useWorkflows();
  const records = useSelector(({ entities }: RootState) => entities);
  const [data, setData] = useState<DeviceOnlyData>();
  useEffect(
    () => void dispatchRequest(runner, findDeviceOnlyData, undefined).then(setData, () => {}),
    [runner, records],
  );
  return data;
}
