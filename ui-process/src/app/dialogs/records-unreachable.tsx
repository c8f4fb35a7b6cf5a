import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../../kit/dialogs/message-dialogs.tsx";

/** Shown while the user's records cannot be opened. Nothing is lost or changed meanwhile. */
export const RecordsUnreachable = withStyleWrapper(function RecordsUnreachable({
  onOk,
  onClose,
}: DialogProps<void>) {
  return (
    <ConfirmDialog
      title="Your hosts and keys are locked"
      text="Vellmar cannot reach the key that protects them. Unlock your system's key store, then try again."
      confirmButtonTitle="Try again"
      onOk={() => onOk()}
      onClose={onClose}
    />
  );
});
