import { type ReactNode, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { userHasSomeHostsSelector } from "#shared/state/entity-selectors.ts";
import { FormSlider, useFormPickerState } from "../../forms/index.ts";
import { HostSubForm } from "../../hosts/forms/host-sub-form.tsx";
import { SelectHostForm } from "../../hosts/forms/select-host-form.tsx";

/** Lets the user pick a host of the surrounding rule's vault, or create their first one. Render `picker` in the form. */
export function useHostPicker(
  isFormVisible: boolean,
  onPicked: (host: Host) => unknown,
): { openPicker: () => void; picker: ReactNode } {
  const dispatch = useDispatch();
  const hasHosts = useSelector(userHasSomeHostsSelector);
  const [isOpen, setOpen] = useFormPickerState(isFormVisible);
  // Chosen on opening, or saving the first host would swap its form for the list.
  const [isCreating, setCreating] = useState(false);
  const close = () => setOpen(false);
  const takeCreated = (host: Host) => {
    onPicked(host);
    close();
  };
  return {
    openPicker() {
      dispatch(analytics("selectEntityScreenOpened", { entity: "Host" }));
      setCreating(!hasHosts);
      setOpen(true);
    },
    picker: (
      <FormSlider open={isOpen} onClose={close}>
        {isCreating ? (
          <HostSubForm onHostCreated={takeCreated} onClose={close} />
        ) : (
          <SelectHostForm onClick={onPicked} onClose={close} />
        )}
      </FormSlider>
    ),
  };
}
