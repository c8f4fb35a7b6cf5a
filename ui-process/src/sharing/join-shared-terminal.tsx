import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { withStyleWrapper } from "../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../kit/dialogs/message-dialogs.tsx";
import { Typography } from "../kit/text/typography.tsx";

const useStyles = defineStyles()({ name: { marginTop: 10 } });

interface JoinSharedTerminalProps extends Pick<DialogProps, "closeDialog" | "closeDialogWithError"> {
  terminalTitle: string;
}

/** Asks before the program joins a terminal because of a link, which any website can open. */
export const JoinSharedTerminal = withStyleWrapper(function JoinSharedTerminal({
  terminalTitle,
  closeDialog,
  closeDialogWithError,
}: JoinSharedTerminalProps) {
  const { classes } = useStyles();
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
        A link wants to show you a terminal on somebody else's computer. Whoever shares it learns your network
        address and sees everything that you type there. Your teammates also see who you are.
      </Typography>
      {/* On a line of its own, since whoever made the link has chosen it, and could reword the question. */}
      <Typography color="secondary" ellipsis className={classes.name}>
        Name in the link: “{terminalTitle}”
      </Typography>
    </ConfirmDialog>
  );
});
