import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { removeLocalData, resetPassword } from "#shared/actions/account.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { type LostKeyProblem, TRY_AGAIN } from "#shared/device-settings/lost-key.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { type Failure, failureOf } from "#shared/failure.ts";
import { initDataBase } from "#shared/state/lifecycle.ts";
import { recoverFromDecryptionError } from "#shared/state/navigation.ts";
import { isResolvingDecryptionError } from "#shared/state/sync.ts";
import { usernameSelector } from "#shared/state/user.ts";
import { useSupportMail } from "../base/desktop/support-mail.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import {
  promisifiedAlertDialog,
  promisifiedInputDialog,
  requestConfirmDialog,
} from "../base/dialogs/promised-dialogs.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { InlineButton } from "../kit/buttons/inline-button.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { LostKeyEmblem } from "../kit/icons/emblems.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY as term } from "../sign-in/encryption-password.ts";
import { OTPTokenDialog } from "../sign-in/one-time-code/otp-token-dialog.tsx";
import { PasswordField } from "../sign-in/parts/fields.tsx";
import { ErrorLine, Note, SecondButton, Step, SubmitButton } from "../sign-in/parts/step.tsx";
import { isAccessBlockedError, isOneTimeCodeError } from "../sign-in/sign-in-errors.ts";
import { useReport } from "../sign-in/use-report.ts";
import { FullWindow } from "./full-window.tsx";

const useStyles = defineStyles()({
  step: { marginBottom: 0, "&:last-of-type": { "@media (max-height: 520px)": { marginBottom: "auto" } } },
  footer: {
    width: 460,
    maxWidth: "100%",
    margin: "25px auto auto",
    paddingTop: 20,
    borderTop: "1px solid var(--border-basic)",
    color: "var(--text-secondary)",
    fontSize: 12,
    lineHeight: "18px",
    "& ul": { margin: "5px 0", paddingLeft: 18 },
    "& li": { listStyle: "disc" },
    "@media (max-height: 520px)": { display: "none" },
  },
});

const descriptions: Record<LostKeyProblem, string> = {
  missing: "The decryption key is missing from the system keychain, so your local data can’t be decrypted.",
  unfit:
    "The decryption key in the system keychain belongs to other data, so your local data can’t be decrypted.",
  storeless:
    "The decryption key is in a system keychain, but there is none in this session, so your local data can’t be decrypted.",
};

interface Props extends DialogProps<typeof TRY_AGAIN | undefined> {
  problem?: LostKeyProblem;
  /** The path of a settings file that was damaged, and put aside. */
  damagedSettings?: string;
}

const START_OVER = "Delete local data and start over";

/** The local data cannot be read any more: it is replaced by the cloud vault's, or by nothing. */
export function DecryptionKeyNotFoundDialog({ closeDialog, problem = "missing", damagedSettings }: Props) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const report = useReport();
  const mailSupport = useSupportMail();
  const email = useSelector(usernameSelector);
  const [password, setPassword] = useState("");
  const [error, setError] = useState<Failure>();
  const [isSubmitting, setSubmitting] = useState(false);
  const isBusy = useSelector(isResolvingDecryptionError) || isSubmitting;

  const removeAsUser = (authyToken?: string) =>
    dispatchRequest(runner, removeLocalData, { password, authyToken });
  const recover = async (keepsAccount: boolean) => {
    setSubmitting(true);
    setError(undefined);
    report("criticalErrorResolutionStarted", { criticalErrorType: "DecryptionKeyNotFoundError" });
    try {
      if (keepsAccount) {
        await removeAsUser().catch((failure) => {
          if (!isOneTimeCodeError(failure)) throw failure;
          report("verificationCodeScreenOpened");
          return OTPTokenDialog({ submitCallback: removeAsUser });
        });
      } else {
        await dispatchRequest(runner, removeLocalData, undefined);
      }
      await dispatchRequest(runner, initDataBase, undefined);
      dispatch(recoverFromDecryptionError(keepsAccount));
      closeDialog();
    } catch (failure) {
      setSubmitting(false);
      if (isAccessBlockedError(failure))
        dispatch(showDialogImpl.request({ dialog: "BlockAccess", target: "all-windows" }));
      else if (!(failure instanceof UserCancelDialogueError)) setError(failureOf(failure));
    }
  };

  const submit = async () => {
    // The key comes back with the system keychain, and with it all that only this device has.
    if (problem === "storeless") await confirmRemoval(email !== "");
    await recover(email !== "");
  };

  return (
    <FullWindow label="Decryption key not found">
      <Step
        picture={LostKeyEmblem}
        className={classes.step}
        title={
          email
            ? `Enter your ${term}\nto re-sync your data`
            : "Decryption key not found,\nyour data can’t be accessed"
        }
        description={descriptions[problem]}
        onSubmit={() => submit().catch(UserCancelDialogueError.swallow)}
      >
        {damagedSettings && (
          <Note small>
            The key may be in a settings file that was damaged and put aside: {damagedSettings}
          </Note>
        )}
        {email && (
          <PasswordField
            label={capitalize(term)}
            value={password}
            disabled={isBusy}
            error={Boolean(error)}
            onChange={(text) => {
              setPassword(text);
              setError(undefined);
            }}
          />
        )}
        <ErrorLine error={error} />
        <SubmitButton
          color={email ? "accent" : "destructive"}
          disabled={Boolean(email) && !password}
          progress={isBusy}
        >
          {email ? "Re-sync your data" : START_OVER}
        </SubmitButton>
        {problem === "storeless" && (
          <SecondButton disabled={isBusy} onClick={() => closeDialog(TRY_AGAIN)}>
            Try again
          </SecondButton>
        )}
        {email && (
          <>
            <SecondButton
              disabled={isBusy}
              onClick={() => resetForgottenPassword(runner, email).catch(UserCancelDialogueError.swallow)}
            >
              Forgot {term}?
            </SecondButton>
            <SecondButton
              disabled={isBusy}
              onClick={() =>
                confirmStartingOver().then(() => recover(false), UserCancelDialogueError.swallow)
              }
            >
              {START_OVER}
            </SecondButton>
          </>
        )}
      </Step>
      <footer className={classes.footer}>
        To help prevent this from happening again:
        <ul>
          <li>Don’t remove Vellmar keys from the system keychain</li>
          <li>
            If you recently changed the default keychain, try transferring the Vellmar key from the old
            keychain to the new one
          </li>
        </ul>
        <InlineButton color="accent" onClick={mailSupport}>
          Contact us
        </InlineButton>{" "}
        if you have any questions.
      </footer>
    </FullWindow>
  );
}

const confirmDeletion = (text: string, confirmButtonTitle: string) =>
  requestConfirmDialog({
    title: "Delete local data",
    text: `All Vellmar data on this device will be deleted${text}`,
    confirmButtonTitle,
    cancelButtonTitle: "Cancel",
    buttonColor: "destructive",
  });

/** While the key may come back. */
const confirmRemoval = (keepsAccount: boolean) =>
  keepsAccount
    ? confirmDeletion(
        " and fetched again from your account. What was never synced, such as saved workspaces, will be lost. To keep it, start the system keychain and try again.",
        "Delete and re-sync",
      )
    : confirmDeletion(". To keep it, start the system keychain and try again.", "Delete and start over");

/** For a user whose account is gone, or whose password is: nothing can be re-synced then. */
const confirmStartingOver = () =>
  confirmDeletion(
    ", with every change that was never synced, and you will be logged out. This cannot be undone.",
    "Delete and start over",
  );

/** Rejects when the user closes one of its dialogs. */
async function resetForgottenPassword(runner: WorkflowRunner, email: string): Promise<unknown> {
  await promisifiedInputDialog({
    title: `Reset ${term}`,
    description: "Email with password reset instructions will be sent to",
    text: "Email",
    value: email,
    readOnly: true,
    titleButton: "Get instructions",
  });
  try {
    await dispatchRequest(runner, resetPassword, email);
  } catch (failure) {
    const { status } = failureOf(failure);
    if (!status) return;
    const title = `${capitalize(term)} reset failed`;
    const text =
      status === 400 ? "Account with specified email is not registered" : `${title} with status ${status}`;
    await promisifiedAlertDialog({ title, text, type: "error" });
    return status === 400 && resetForgottenPassword(runner, email);
  }
  return promisifiedAlertDialog({ title: "Success", text: "Your reset link has been sent to your email" });
}
