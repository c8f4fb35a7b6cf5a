import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { type DeviceOnlyData, findDeviceOnlyData } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";

/** Undefined until the background process has answered, and null if it has failed. Asks again whenever the records change. */
export function useDeviceOnlyData(): DeviceOnlyData | null | undefined {
  const runner = useWorkflows();
  const records = useSelector(({ entities }: RootState) => entities);
  const [data, setData] = useState<DeviceOnlyData | null>();
  useEffect(
    () => void dispatchRequest(runner, findDeviceOnlyData, undefined).then(setData, () => setData(null)),
    [runner, records],
  );
  return data;
}
