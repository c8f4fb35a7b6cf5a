import { useSelector } from "react-redux";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import { useSupportMail } from "../../base/desktop/support-mail.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { promisifiedAlertDialog, requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { MessageDialog } from "../../kit/dialogs/message-dialogs.tsx";
import {
  SentEnvelopeIllustrationDark,
  SentEnvelopeIllustrationLight,
} from "../../kit/icons/illustrations.tsx";
import { useCloudServiceAddress } from "../../sign-in/use-cloud-service-address.ts";

const useStyles = defineStyles()({
  inbox: { display: "flex", flexDirection: "column", alignItems: "center", gap: 20, textAlign: "center" },
  checks: { margin: "10px 0 0", paddingLeft: 20, "& li": { listStyle: "disc" } },
});

export const showSuccess = (text: string) =>
  promisifiedAlertDialog({ title: "Success", text }).catch(UserCancelDialogueError.swallow);

function CheckInbox() {
  const Illustration = useSelector(isDarkModeSelector)
    ? SentEnvelopeIllustrationDark
    : SentEnvelopeIllustrationLight;
  return (
    <div className={useStyles().classes.inbox}>
      <Illustration />
      We’ve sent you an email with a link to complete the account deletion.
    </div>
  );
}

export const showCheckInbox = () =>
  requestConfirmDialog({
    title: "Check you inbox",
    text: <CheckInbox />,
    confirmButtonTitle: "Done",
    buttonColor: "regular",
  });

function SyncServerDialog({ title, onClose }: { title: string; onClose(): void }) {
  const mailSupport = useSupportMail();
  const host = URL.parse(useCloudServiceAddress() ?? "")?.hostname ?? "127.0.0.1";
  return (
    <MessageDialog
      title={title}
      titleColor="error"
      textTheme="secondary"
      onClose={onClose}
      onKeyDown={({ key }) => key === "Escape" && onClose()}
      actionButtons={[
        { label: "Contact support", variant: "ghost", onClick: mailSupport },
        { label: "Dismiss", autoFocus: true, onClick: onClose },
      ]}
    >
      Connection to the Vellmar sync server cannot be established. Please make sure:
      <ul className={useStyles().classes.checks}>
        <li>you have an active internet connection</li>
        <li>your firewall allows internet access for the Vellmar app</li>
        <li>your firewall allows HTTP requests to and responses from the {host} server</li>
      </ul>
    </MessageDialog>
  );
}

const showSyncServerDialog = dialogPromisify.promisify(withStyleWrapper(SyncServerDialog));

export const showSyncServerProblem = (title: string) =>
  showSyncServerDialog({ title }).catch(UserCancelDialogueError.swallow);
