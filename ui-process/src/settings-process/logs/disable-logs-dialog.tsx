/*
 * Asks the user to confirm that a vault's logs may be deleted, and stays open while the change
 * runs. The caller passes the change in as disable, so the dialog can show progress and close when
 * it has ended.
 */
import { useState } from "react";
import type { VaultRecord } from "#shared/vaults/vault-record.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../../kit/dialogs/message-dialogs.tsx";
import { VaultRow } from "./vault-row.tsx";

interface DisableLogsDialogProps {
  vault: VaultRecord;
  /** Makes the change, and reports its own failure. */
  disable(): Promise<void>;
  onOk(value: undefined): void;
  onClose(): void;
}

function DisableLogsDialog({ vault, disable, onOk, onClose }: DisableLogsDialogProps) {
  // While true, the button shows progress, a second confirmation is ignored and closing does
  // nothing, so the promise cannot be rejected as cancelled during the deletion.
  const [isRunning, setRunning] = useState(false);
  const confirm = async () => {
    if (isRunning) return;
    setRunning(true);
    await disable();
    // Also reached when the change failed, because disable handles its own failure instead of
    // rejecting.
    onOk(undefined);
  };
  return (
    <ConfirmDialog
      title="Confirm disabling logs"
      cancelButtonTitle="Cancel"
      cancelButtonVariant="ghost"
      confirmButtonTitle="Disable Logs"
      buttonColor="destructive"
      fetching={isRunning}
      onOk={confirm}
      onClose={() => isRunning || onClose()}
    >
      <p style={{ margin: "0 0 15px" }}>
        Disabling logs will <b>delete the logs </b>from this vault:
      </p>
      <VaultRow vault={vault} />
    </ConfirmDialog>
  );
}

/** Resolves when the change has ended; rejects with `UserCancelDialogueError` when the user says no. */
export const confirmDisablingLogs = dialogPromisify.promisify(withStyleWrapper(DisableLogsDialog));
