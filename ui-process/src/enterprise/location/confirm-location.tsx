/*
 * Lets the user confirm or change the place of their department, with a map of it below the field.
 * The location shown is the user's pick, or the enterprise's suggestion until there is one, and
 * the map follows its text. Confirming fetches the enterprise's data for that country and a fresh
 * profile before the step reports the location to the flow.
 */
import { useEffect, useState } from "react";
import { refreshUserProfile } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import { getEnterpriseInfo, getMap, getPlaceSuggestions } from "#shared/state/enterprise-plan.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { PlaceEmblem } from "../../kit/icons/emblems.tsx";
import { Button } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { Placeholder } from "../../team/parts/placeholder.tsx";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import type { StepProps } from "../step-props.ts";
import { ImageTransition, MAP_HEIGHT } from "./image-transition.tsx";
import { PlaceAutocomplete } from "./place-autocomplete.tsx";

/** The map of a place; none for no place, or when it cannot be had. */
function useMap(place: string): string | undefined {
  const runner = useWorkflows();
  const [map, setMap] = useState<string>();
  useEffect(() => {
    if (!place) return setMap(undefined);
    // Answers may arrive out of order. If Berlin is replaced by Hamburg while its map is loading,
    // the cleanup marks Berlin's request as unwanted and its late answer is dropped.
    let isWanted = true;
    // A failed map counts as no map and doesn't stop the flow. Until the answer comes, the map of
    // the previous place stays in the state.
    void dispatchRequest(runner, getMap, place)
      .catch(() => undefined)
      .then((source) => isWanted && setMap(source));
    return () => {
      isWanted = false;
    };
  }, [runner, place]);
  return map;
}

export function ConfirmLocation({
  userLocation,
  onDone,
  setError,
}: StepProps<EnterpriseLocation> & { userLocation: EnterpriseLocation }) {
  const runner = useWorkflows();
  const report = useReport();
  const [pickedLocation, setPickedLocation] = useState<EnterpriseLocation>();
  const [isLoading, setLoading] = useState(false);
  // An emptied field is a pick as well, so it doesn't fall back to the suggestion: the text stays
  // empty and Confirm is disabled.
  const location = pickedLocation ?? userLocation;
  const map = useMap(location.text);

  const pick = (picked: EnterpriseLocation) => {
    setPickedLocation(picked);
    if (picked.text) report("departmentLocationChanged", { eventDepartmentLocation: picked.text });
  };
  async function confirm(): Promise<void> {
    report("departmentLocationConfirmed", { userDepartmentLocation: location.text });
    // Needs no reset: success moves on through onDone, and a failure goes to setError, which
    // replaces this step.
    setLoading(true);
    // Both requests are awaited before onDone, so the next step starts with the data for the
    // chosen country.
    await dispatchRequest(runner, getEnterpriseInfo, location.country_code);
    await dispatchRequest(runner, refreshUserProfile, undefined);
    onDone(location);
  }

  return (
    <WizardScreen
      picture={<PlaceEmblem />}
      title="Confirm your department location"
      description="Connect with colleagues from your department"
      right={
        <Button type="submit" color="accent" disabled={!location.text} progress={isLoading}>
          Confirm
        </Button>
      }
      onSubmit={() => confirm().catch(setError)}
    >
      <PlaceAutocomplete
        value={location}
        fetchOptions={(text) => dispatchRequest(runner, getPlaceSuggestions, text).catch(setError)}
        onChange={pick}
      />
      <ImageTransition src={map} />
    </WizardScreen>
  );
}

/**
 * Stands in for the step above while a withdrawn request is being processed, and keeps the map's
 * height so that the screen doesn't jump.
 */
export function ConfirmLocationSkeleton() {
  return (
    <WizardScreen
      picture={<Placeholder width={64} height={64} />}
      title={<Placeholder width={380} height={36} />}
      description={<Placeholder width={300} height={21} />}
      right={<Placeholder width={90} height={36} />}
    >
      <Placeholder height={44} />
      <Placeholder height={MAP_HEIGHT} />
    </WizardScreen>
  );
}
