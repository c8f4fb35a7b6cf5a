import { UserCancelDialogueError } from "#shared/errors.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";

const discardChangesDialogProps = {
  title: "Do you want to discard changes?",
  text: "Not all required fields are filled. Do you want to finish editing and discard all changes?",
  confirmButtonTitle: "Discard changes",
  cancelButtonTitle: "Keep editing",
  isCancelFocused: true,
  buttonColor: "destructive",
} as const;

const unsavedChangesDialogProps = {
  ...discardChangesDialogProps,
  text: "Your changes could not be saved. Do you want to finish editing and discard them?",
};

export interface LeavableForm {
  hasUnsavedChanges: boolean;
  /** The form shows that its last save has failed. */
  hasSaveFailed: boolean;
  isValid: boolean;
  saveFormInstantly(): Promise<unknown>;
  /** Marks the required fields that are empty. */
  markIfEmpty(): void;
}

async function askToDiscard(props: typeof unsavedChangesDialogProps): Promise<"leave" | "stay"> {
  const answer = await requestConfirmDialog(props).catch(UserCancelDialogueError.swallow);
  return answer instanceof UserCancelDialogueError ? "stay" : "leave";
}

/** For a form that keeps its own state: one without changes can be left at once. */
export const leaveIfChanged = async (form: LeavableForm) =>
  form.hasUnsavedChanges ? leaveForm(form) : "leave";

/** For a form whose place on the page goes away, so that it can ask nothing. */
export function saveIfPossible(form: LeavableForm): void {
  if (form.hasUnsavedChanges && form.isValid) form.saveFormInstantly().catch(() => {});
}

/**
 * Saves a form that the user is leaving, or asks whether to discard what cannot be saved. A first failure keeps the user
 * there, to read of it.
 */
export async function leaveForm(
  form: LeavableForm,
  withoutDiscardConfirmation?: boolean,
): Promise<"leave" | "stay" | "failed"> {
  const { hasSaveFailed } = form;
  if (form.isValid) {
    try {
      await form.saveFormInstantly();
      // By now the user may have the right to store only a part of the changes.
      if (form.hasSaveFailed && !hasSaveFailed) return "failed";
    } catch {
      return hasSaveFailed ? askToDiscard(unsavedChangesDialogProps) : "failed";
    }
  }
  // Asked again, since the user may have emptied a required field during the save.
  if (form.isValid || withoutDiscardConfirmation) return "leave";
  const answer = await askToDiscard(discardChangesDialogProps);
  if (answer === "stay") form.markIfEmpty();
  return answer;
}
