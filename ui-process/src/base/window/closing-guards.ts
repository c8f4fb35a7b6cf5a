import type { Dispose } from "#shared/dispose.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { requestConfirmDialog } from "../dialogs/promised-dialogs.ts";

/** Says what closing the window would cut off; undefined while it would cut off nothing. */
type ClosingGuard = () => string | undefined;

const guards = new Set<ClosingGuard>();
const warnings = () => [...new Set([...guards].flatMap((guard) => guard() ?? []))];
let question: Promise<boolean> | undefined;

export function guardClosing(guard: ClosingGuard): Dispose {
  guards.add(guard);
  return () => guards.delete(guard);
}

export const isClosingGuarded = (): boolean => warnings().length > 0;

/** Asks the user if there is a reason to. Called twice, it still asks once. */
export function mayClose(): Promise<boolean> {
  question ??= ask().finally(() => {
    question = undefined;
  });
  return question;
}

async function ask(): Promise<boolean> {
  if (!isClosingGuarded()) return true;
  const answer = await requestConfirmDialog({
    title: "Close this window?",
    text: warnings().join(" "),
    confirmButtonTitle: "Close window",
    cancelButtonTitle: "Cancel",
    isCancelFocused: true,
    buttonColor: "destructive",
  }).catch(UserCancelDialogueError.swallow);
  return !(answer instanceof UserCancelDialogueError);
}

/** When the system closes the window, only the browser can ask, and does so in its own words. */
export function guardAgainstSystem(): void {
  addEventListener("beforeunload", (event) => {
    if (isClosingGuarded()) event.preventDefault();
  });
}
