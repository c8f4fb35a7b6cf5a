import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../../kit/dialogs/message-dialogs.tsx";
import { ExternalLinkIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";

const useStyles = defineStyles()({
  link: {
    maxHeight: 180,
    overflowY: "auto",
    overflowWrap: "anywhere",
    wordBreak: "break-all",
    userSelect: "text",
  },
  button: { display: "inline-flex", alignItems: "center", gap: 8 },
});

interface ConfirmOpenLinkProps extends Pick<DialogProps<boolean>, "closeDialog"> {
  url: string;
}

/**
 * Asks before a link is opened outside the program. Declining is not a cancellation: the caller gets true or false.
 */
export const ConfirmOpenLink = withStyleWrapper(function ConfirmOpenLink({
  url,
  closeDialog,
}: ConfirmOpenLinkProps) {
  const { classes } = useStyles();
  const host = URL.parse(url)?.host;
  return (
    <ConfirmDialog
      title="Open this link in your browser?"
      confirmButtonTitle={
        <span className={classes.button}>
          Open link
          <ExternalLinkIcon />
        </span>
      }
      cancelButtonTitle="Cancel"
      onOk={() => closeDialog(true)}
      onClose={() => closeDialog(false)}
    >
      {host && <Typography bold>{host}</Typography>}
      <Typography color="secondary" className={classes.link}>
        {url}
      </Typography>
    </ConfirmDialog>
  );
});
