/*
 * Asks for the encryption password and deletes the Keyloom with it. The typed text is local state,
 * while `useRequest` keeps the progress and the error of the request; the dialog closes itself
 * only after a request that went through.
 */
import { useState } from "react";
import { deleteKeyloom } from "#shared/actions/keyloom.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { Button } from "../kit/index.ts";
import { CancelButton, DialogField, KeyloomDialog } from "./parts/keyloom-dialog.tsx";
import { DeletionEmblem } from "./parts/keyloom-icons.tsx";
import { useRequest } from "./parts/use-request.ts";

/**
 * Cancelling ends in `closeDialogWithError` and a finished deletion in `closeDialog`, so the
 * opener can tell the two apart.
 */
export function KeyloomDeleteDialog({ closeDialog, closeDialogWithError }: DialogProps<void>) {
  const deletion = useRequest(deleteKeyloom);
  /** Undefined until the user has typed. */
  const [password, setPassword] = useState<string>();
  return (
    <KeyloomDialog
      icon={<DeletionEmblem />}
      title="Confirm Keyloom deletion"
      text="Enter encryption password to delete your Keyloom."
      start={<CancelButton onClick={closeDialogWithError} />}
      end={
        <Button type="submit" color="accent" disabled={!password} progress={deletion.isRunning}>
          Delete Keyloom
        </Button>
      }
      onSubmit={async () => password && (await deletion.send({ password })) && closeDialog()}
    >
      <DialogField
        type="password"
        placeholder="Encryption password"
        value={password ?? ""}
        disabled={deletion.isRunning}
        error={password === "" ? "Encryption password is required" : deletion.error}
        onChange={(text) => {
          // An error from the last attempt belongs to the old text, so it goes as soon as the user
          // types.
          setPassword(text);
          deletion.clearError();
        }}
      />
    </KeyloomDialog>
  );
}
