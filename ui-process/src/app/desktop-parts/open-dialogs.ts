import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import type { MessageBox } from "#native/desktop-shell/message-box.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { ViewState } from "../../base/events/view-state.ts";

interface Answerable<Answer> {
  id: string;
  answer: (answer: Answer) => void;
}

export type OpenDialog =
  | ({ kind: "message-box"; box: MessageBox } & Answerable<number>)
  | ({ kind: "file-chooser"; choice: FileChoice } & Answerable<string[] | undefined>);

/** The dialogs that this page shows for the shell, the latest last. */
export const openDialogs = new ViewState<{ dialogs: readonly OpenDialog[] }>({ dialogs: [] });

const open = (dialog: OpenDialog) => openDialogs.change({ dialogs: [...openDialogs.get().dialogs, dialog] });

export function closeDialog(id: string): void {
  openDialogs.change({ dialogs: openDialogs.get().dialogs.filter((dialog) => dialog.id !== id) });
}

/** Asks the user for files on this machine, in this window; nothing when cancelled. */
export function chooseFiles(
  choice: FileChoice,
  id: string = crypto.randomUUID(),
): Promise<string[] | undefined> {
  return new Promise((answer) => open({ kind: "file-chooser", id, choice, answer }));
}

/** Shows a notice or a question over this window, and resolves to the index of the pressed button. */
export async function showMessageBox(box: MessageBox, id: string = crypto.randomUUID()): Promise<number> {
  const pressed = await new Promise<number>((answer) => open({ kind: "message-box", id, box, answer }));
  if (pressed === box.copy?.buttonId) await windowClipboard.writeText(box.copy.text);
  return pressed;
}
