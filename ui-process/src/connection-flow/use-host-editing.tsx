import { useRef, useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { StartOverOptions } from "./connection-attempt.ts";
import { type EditHostHandle, flowForms } from "./flow-forms.ts";

interface HostEditingInputs {
  /** The connection's own host. */
  host: Host;
  isConnectionError: boolean;
  /** For a flow outside a terminal, which has no room for a panel. */
  isForceEditingOnHostsScreen?: boolean;
  onStartOver: (options?: StartOverOptions) => void;
}

/** "Edit host" of a connection flow, and the "Start over" that uses what was edited. */
export function useHostEditing({
  host,
  isConnectionError,
  isForceEditingOnHostsScreen,
  onStartOver,
}: HostEditingInputs) {
  const { dispatch, getState } = useStore<RootState>();
  const { editHost: EditHost } = flowForms;
  const editor = useRef<EditHostHandle>(null);
  const [editedHost, setEditedHost] = useState<Host>();
  const [isOpened, setOpened] = useState(false);
  const close = () => setOpened(false);
  const getStoredHost = () => hostByIdSelector(getState(), host.local_id);

  // The connection can also be restarted from outside, as by its tab's menu.
  const [hadFailed, setHadFailed] = useState(isConnectionError);
  if (hadFailed !== isConnectionError) {
    setHadFailed(isConnectionError);
    if (hadFailed) close();
  }

  function toggle(): void {
    if (isOpened) return void close();
    const reference = getStoredHost() ?? host;
    setEditedHost(reference);
    if (isForceEditingOnHostsScreen) return void dispatch(openHostForm(reference));
    setOpened(true);
    const entityID = reference.local_id ?? -1;
    dispatch(
      analytics("editEntityScreenOpened", { entity: "Host", editButtonOrigin: "Connection Flow", entityID }),
    );
  }

  function startOver(options?: StartOverOptions): void {
    const restart = () => {
      close();
      onStartOver({ ...(editedHost && { updatedHost: getStoredHost() }), ...options });
    };
    // What was typed a moment ago is saved first. If that fails, the panel says so.
    if (editor.current) editor.current.save().then(restart, () => setOpened(true));
    else restart();
  }

  return {
    editHost: EditHost || isForceEditingOnHostsScreen ? toggle : undefined,
    close,
    startOver,
    panel: EditHost && editedHost && !isForceEditingOnHostsScreen && (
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
