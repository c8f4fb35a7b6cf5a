/*
 * Shows a dialog for renaming a tag and exports it as a request whose result carries the new
 * label.
 */
import { useState } from "react";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../../kit/dialogs/message-dialogs.tsx";
import { TextField } from "../../kit/forms/small-fields.tsx";

interface EditTagDialogProps {
  tag: { label: string };
  onOk: (tag: { label: string }) => void;
  onClose: () => void;
}

function EditTagDialog({ tag, onOk, onClose }: EditTagDialogProps) {
  const [text, setText] = useState(tag.label);
  // Spaces around the name are dropped, so "  web " is handed on as "web" and a name of nothing
  // but spaces disables the confirm button. An unchanged name can still be confirmed.
  const label = text.trim();
  return (
    <ConfirmDialog
      title="Edit Tag"
      confirmButtonTitle="Save"
      noAutoFocus
      disabled={!label}
      onOk={() => onOk({ label })}
      onClose={onClose}
    >
      <TextField
        label="Tag"
        required
        autoFocus
        onFocus={({ target }) => target.select()}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
    </ConfirmDialog>
  );
}

export const requestEditTagDialog = dialogPromisify.promisify(withStyleWrapper(EditTagDialog));
