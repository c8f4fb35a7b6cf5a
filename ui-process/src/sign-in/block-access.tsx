import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { withStyleWrapper } from "../kit/dialogs/dialog-frames.tsx";
import { MessageDialog } from "../kit/dialogs/message-dialogs.tsx";

interface BlockAccessProps extends DialogProps<void> {
  hasUnsyncedEntities?: boolean;
}

/** Explains why syncing has stopped: the service refuses this device or this version. */
export const BlockAccess = withStyleWrapper(function BlockAccess({
  hasUnsyncedEntities,
  onOk,
  onClose,
}: BlockAccessProps) {
  const unsynced = hasUnsyncedEntities ? " Some of it isn't in your account yet, so don't log out." : "";
  return (
    <MessageDialog
      title="Access to your account is blocked"
      text={`Vellmar can't sync until the service lets it in again. Updating the program may help. Your data stays on this device.${unsynced}`}
      onClose={onClose}
      onSubmit={() => onOk()}
      actionButtons={[{ label: "OK", type: "submit", color: "accent" }]}
    />
  );
});
