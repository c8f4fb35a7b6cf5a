import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { withStyleWrapper } from "../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../kit/dialogs/message-dialogs.tsx";
import { Typography } from "../kit/text/typography.tsx";

interface JoinSharedTerminalProps extends Pick<DialogProps, "closeDialog" | "closeDialogWithError"> {
  terminalTitle: string;
}

/** Asks before the program joins a terminal because of a link, which any website can open. */
export const JoinSharedTerminal = withStyleWrapper(function JoinSharedTerminal({
  terminalTitle,
  closeDialog,
  closeDialogWithError,
}: JoinSharedTerminalProps) {
  return (
    <ConfirmDialog
      title="Join a shared terminal?"
      confirmButtonTitle="Join"
      cancelButtonTitle="Cancel"
      // The user may be typing while the link opens, and an Enter for a terminal must not answer.
      noAutoFocus
      onOk={() => closeDialog()}
      onClose={closeDialogWithError}
    >
      <Typography>
        A link wants to show you “{terminalTitle}”, a terminal on somebody else's computer. Whoever shares it
        learns your network address and sees everything that you type there. Your teammates also see who you
        are.
      </Typography>
    </ConfirmDialog>
  );
});
