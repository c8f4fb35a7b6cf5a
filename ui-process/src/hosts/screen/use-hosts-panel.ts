/*
 * Controls the side panel in which a host or group is edited. Requests come from two directions,
 * calls from the screen itself and actions dispatched elsewhere, and both end in the one open
 * function, which hands the entity to the slider. The grid receives its state from the same
 * slider, so that its selection and the preview of a new record match the panel.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { useStore } from "react-redux";
import { Group, type GroupFields, withoutChildren } from "#shared/records/group.ts";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { openCreateNewGroupForm, openHostForm } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { usePageSliderFormController, usePreviewedEntity } from "../../forms/index.ts";
import { listenToActions } from "../../kit/index.ts";
import type { HostOrGroup } from "../hosts-and-groups.ts";
import { placeNewGroup, placeNewHost } from "../new-records.ts";

const useEditedEntity = (stored: HostOrGroup) => usePreviewedEntity("host", stored);

/** Opens hosts and groups in the screen's panel, also at the request of other parts of the window. */
export function useHostsPanel() {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const slider = usePageSliderFormController<Host | Group>({ sliderPage: "host" });
  const [isOpenedFromEmptyScreen, setOpenedFromEmptyScreen] = useState(false);

  const open = async (entity: Host | Group, isFromEmptyScreen = false) => {
    // Set on each opening, so the flag from the empty screen falls back to false as soon as
    // anything else is opened.
    setOpenedFromEmptyScreen(isFromEmptyScreen);
    await slider.onOpenSlider({ formType: entity.entityName, entity });
  };
  // Lets the listeners call the open of the latest render without being registered again each
  // time.
  const openRequested = useEffectEvent(open);
  useEffect(() => {
    const listeners = [
      listenToActions<Partial<HostFields>>(runner, openHostForm.type, ({ payload = {} }) => {
        // A payload with a local_id describes a stored record and is taken as it is. Without one
        // the record is new and is placed according to the state at the time of the request, not
        // at the time of mounting.
        void openRequested(payload.local_id ? new Host(payload) : placeNewHost(store.getState(), payload));
      }),
      listenToActions<Partial<GroupFields>>(runner, openCreateNewGroupForm.type, ({ payload = {} }) => {
        void openRequested(payload.local_id ? new Group(payload) : placeNewGroup(store.getState(), payload));
      }),
    ];
    return () => {
      for (const stop of listeners) stop();
    };
  }, [runner, store]);

  // At most one of the two previews is the forced item; the other kind gets undefined.
  const previewOf = (type: "host" | "group") =>
    slider.shouldShowNewEntityPreview({ type }) ? slider.forcedSelectedItem : undefined;

  return {
    slider,
    isOpenedFromEmptyScreen,
    editFirstHost: (host: Host) => void open(host, true),
    edit(entity: HostOrGroup) {
      // The card of a record that is not stored yet stands for the form that is open already.
      if (entity.local_id !== null) void open(entity instanceof Host ? entity : withoutChildren(entity));
    },
    /** How the grid follows the panel. */
    gridProps: {
      layoutRef: slider.entitiesLayoutRef,
      forcedSelectedItem: slider.forcedSelectedItem,
      editableHostPreview: previewOf("host") as Host | undefined,
      editableGroupPreview: previewOf("group") as GroupWithChildren | undefined,
      useEditedEntity,
      onClickAway: slider.onCloseSlider,
    },
  };
}
