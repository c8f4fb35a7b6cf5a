import { useRef, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import type { StartOverOptions } from "./connection-attempt.ts";
import { type EditHostHandle, flowForms } from "./flow-forms.ts";

/** A flow outside a terminal has no room for a panel. */
export type HostEditingPlace = "beside the flow" | "on the Hosts screen" | "nowhere";

interface HostEditingInputs {
  /** The connection's own host. */
  host: Host;
  isConnectionError: boolean;
  place: HostEditingPlace;
  onStartOver: (options?: StartOverOptions) => void;
}

/** "Edit host" of a connection flow, and the "Start over" that uses what was edited. */
export function useHostEditing({ host, isConnectionError, place, onStartOver }: HostEditingInputs) {
  const { dispatch } = useStore<RootState>();
  const { editHost: EditHost } = flowForms;
  const editor = useRef<EditHostHandle>(null);
  const [editedHost, setEditedHost] = useState<Host>();
  const [isOpened, setOpened] = useState(false);
  const close = () => setOpened(false);
  const storedHost = useSelector((state: RootState) => hostByIdSelector(state, host.local_id));
  // A serial line and somebody else's shared terminal have no address, and so no host.
  const isEditable = useSelector((state: RootState) =>
    host.local_id === null ? host.address : storedHost && canEditVaultDataSelector(state, storedHost),
  );

  // The connection can also be restarted from outside, as by its tab's menu.
  const [hadFailed, setHadFailed] = useState(isConnectionError);
  if (hadFailed !== isConnectionError) {
    setHadFailed(isConnectionError);
    if (hadFailed) close();
  }

  function toggle(): void {
    if (isOpened) return void close();
    const reference = storedHost ?? host;
    if (place === "on the Hosts screen") return void dispatch(openHostForm(reference));
    setEditedHost(reference);
    setOpened(true);
    const entityID = reference.local_id ?? -1;
    dispatch(
      analytics("editEntityScreenOpened", { entity: "Host", editButtonOrigin: "Connection Flow", entityID }),
    );
  }

  function startOver(options?: StartOverOptions): void {
    const restart = (edited?: Host) => {
      close();
      // A stored host is read anew by every attempt.
      onStartOver({ ...(edited?.local_id === null && { updatedHost: edited }), ...options });
    };
    // What was typed a moment ago is saved first. If that fails, the panel says so.
    if (editor.current) editor.current.save().then(restart, () => setOpened(true));
    else restart();
  }

  const hasPlace = place === "on the Hosts screen" || (place === "beside the flow" && EditHost !== undefined);
  return {
    editHost: isEditable && hasPlace ? toggle : undefined,
    isOpened,
    close,
    startOver,
    panel: EditHost && editedHost && place === "beside the flow" && (
      <EditHost
        ref={editor}
        host={editedHost}
        isOpened={isOpened}
        onClose={close}
        onStartOver={() => startOver()}
      />
    ),
  };
}
