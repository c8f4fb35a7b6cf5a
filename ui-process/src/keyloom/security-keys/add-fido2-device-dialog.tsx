/*
 * Switches between two views: the steps of an enrolment, and the list of keys added since the
 * dialog opened. The enrolment hook reports the end of each attempt, which decides the view, and
 * "Add FIDO2 Key" restarts the same enrolment for another round.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import { keyloomFIDO2DevicesSelector } from "#shared/state/keyloom-devices.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { Button } from "../../kit/index.ts";
import { KeyloomDeviceList } from "../devices/device-list.tsx";
import { CancelButton, KeyloomDialog } from "../parts/keyloom-dialog.tsx";
import { SecurityKeyEmblem } from "../parts/keyloom-icons.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { AddFIDO2KeyButton } from "./add-fido2-key-button.tsx";
import { ProcessingFIDO2Passkey } from "./enrolment-screens.tsx";
import { useKeyloomFIDO2Enrolment } from "./use-fido2-enrolment.ts";

/** Adds security keys, one after another, to an identity that exists. */
export function KeyloomAddFIDO2DeviceDialog({ closeDialog, closeDialogWithError }: DialogProps<void>) {
  const { sendAddFIDO2DeviceButtonPressed } = useKeyloomAnalytics();
  const rows = useSelector(keyloomFIDO2DevicesSelector);
  const [addedCount, setAddedCount] = useState(0);
  const [showsAdded, setShowsAdded] = useState(false);
  // A failed upload leaves the count alone and keeps the enrolment view, where the failure is
  // shown.
  const enrolment = useKeyloomFIDO2Enrolment((isUploaded) => {
    if (isUploaded) setAddedCount((count) => count + 1);
    setShowsAdded(isUploaded);
  });

  // A token that needs refreshing brings the password screen back even over the list. Cancelling a
  // step returns to the list if a key was added before, and otherwise closes the dialog.
  if (!showsAdded || enrolment.token.shouldRefresh) {
    return (
      <ProcessingFIDO2Passkey
        enrolment={enrolment}
        onCancel={addedCount > 0 ? () => setShowsAdded(true) : closeDialogWithError}
        onCancelPassword={closeDialogWithError}
        onCancelFailure={enrolment.restart}
      />
    );
  }
  const addAnother = () => {
    sendAddFIDO2DeviceButtonPressed("Details Screen");
    setShowsAdded(false);
    enrolment.restart();
  };
  // The list is reached with a count of at least 1, so `slice(-addedCount)` takes the newest rows:
  // after two keys, the last two. A count of 0 would show the whole list.
  return (
    <KeyloomDialog
      icon={<SecurityKeyEmblem />}
      title="FIDO2 devices"
      text="Add these new keys to your server to connect via them."
      start={<CancelButton onClick={closeDialogWithError} />}
      end={
        <Button color="accent" autoFocus onClick={() => closeDialog()}>
          Done
        </Button>
      }
    >
      <KeyloomDeviceList
        keyloomDevices={rows.slice(-addedCount)}
        listEndAdornment={<AddFIDO2KeyButton onClick={addAnother} />}
      />
    </KeyloomDialog>
  );
}
