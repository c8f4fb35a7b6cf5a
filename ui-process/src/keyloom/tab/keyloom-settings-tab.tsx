/*
 * Chooses between three views by what the store holds, and requests fresh data on mount. The order
 * of the tests matters: a former identity or an opened set-up dialog keeps the landing view even
 * when data is present.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { fetchKeyloom } from "#shared/actions/keyloom.ts";
import { combinedKeyloomDataSelector } from "#shared/state/keyloom-devices.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SettingsTabContent } from "../../base/settings/settings-layout.tsx";
import { DetailsView } from "./details-view.tsx";
import { FinishView, LandingView } from "./setup-views.tsx";

/** Keyloom's page of the settings. */
export function KeyloomSettingsTab() {
  const dispatch = useDispatch();
  const { data, hasOpenedSetupDialog } = useSelector(combinedKeyloomDataSelector);
  const isFormer = useSelector((state: RootState) => state.keyloom.isFormer);
  // `void` makes the effect return undefined, since React would take another return value for a
  // clean-up function.
  useEffect(() => void dispatch(fetchKeyloom.request()), [dispatch]);
  return (
    <SettingsTabContent>
      {!data || isFormer || hasOpenedSetupDialog ? (
        <LandingView />
      ) : data.isSetupCompleted ? (
        <DetailsView data={data} />
      ) : (
        <FinishView />
      )}
    </SettingsTabContent>
  );
}
