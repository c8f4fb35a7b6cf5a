import { resetPassword } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { failureOf } from "#shared/failure.ts";
import { promisifiedAlertDialog, promisifiedInputDialog } from "../../base/dialogs/promised-dialogs.ts";

/** Asks for the address, has the link mailed and says so. Rejects when the user cancels or the service refuses. */
export async function askForResetLink(runner: WorkflowRunner, title: string, value: string): Promise<void> {
  const email = await promisifiedInputDialog({
    title,
    value,
    text: "Email",
    titleButton: "Reset",
    dark: true,
  });
  await dispatchRequest(runner, resetPassword, email);
  const text = "Your reset link has been sent to your email";
  await promisifiedAlertDialog({ title: "Success", text, dark: true }).catch(UserCancelDialogueError.swallow);
}

/** The same with dialogs for its failures; an unknown address is asked for again. */
export async function runPasswordReset(runner: WorkflowRunner, email: string): Promise<void> {
  try {
    await askForResetLink(runner, "Reset password", email);
  } catch (error) {
    const { status } = failureOf(error);
    if (typeof status !== "number") return;
    const isUnknown = status === 400;
    const text = isUnknown
      ? "Account with specified email is not registered"
      : `Password reset failed with status ${status}`;
    await promisifiedAlertDialog({ title: "Password reset failed", text, type: "error", dark: true }).catch(
      UserCancelDialogueError.swallow,
    );
    if (isUnknown) await runPasswordReset(runner, email);
  }
}
