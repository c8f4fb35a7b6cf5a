import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../../kit/dialogs/message-dialogs.tsx";

/** Shown while the user's records cannot be opened. Nothing is lost or changed meanwhile. */
export const RecordsUnreachable = withStyleWrapper(function RecordsUnreachable({
  databaseProblem,
  onOk,
  onClose,
}: DialogProps<void> & { databaseProblem?: string }) {
  return (
    <ConfirmDialog
      title={databaseProblem ? "Your hosts and keys cannot be read" : "Your hosts and keys are locked"}
      text={
        databaseProblem
          ? `${databaseProblem}. If the file is damaged, put a backup in its place, or move it away to begin with an empty one. Then try again.`
          : "Vellmar cannot reach the key that protects them. Unlock your system's key store, then try again."
      }
      confirmButtonTitle="Try again"
      onOk={() => onOk()}
      onClose={onClose}
    />
  );
});
