import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { windowId } from "../../base/window/window-identity.ts";

/** The action that opens the dialog in this window. */
export const showInvitePeopleDialog = () =>
  showDialogImpl.request({
    dialog: "InvitePeopleDialog",
    target: windowId(),
    options: { closeOnBackdropClick: false },
  });
