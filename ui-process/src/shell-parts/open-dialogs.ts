import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import type { MessageBox } from "#native/desktop-shell/message-box.ts";

interface Answerable<Answer> {
  id: string;
  answer: (answer: Answer) => void;
}

export type OpenDialog =
  | ({ kind: "message-box"; box: MessageBox } & Answerable<number>)
  | ({ kind: "file-chooser"; choice: FileChoice } & Answerable<string[] | undefined>);

let dialogs: OpenDialog[] = [];
const listeners = new Set<() => void>();

function change(changed: OpenDialog[]): void {
  dialogs = changed;
  for (const listener of listeners) listener();
}

/** The dialogs that this page shows for the shell, the latest last. */
export const openDialogs = {
  get: () => dialogs,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
  showMessageBox: (id: string, box: MessageBox) =>
    new Promise<number>((answer) => change([...dialogs, { kind: "message-box", id, box, answer }])),
  chooseFiles: (id: string, choice: FileChoice) =>
    new Promise<string[] | undefined>((answer) =>
      change([...dialogs, { kind: "file-chooser", id, choice, answer }]),
    ),
  close: (id: string) => change(dialogs.filter((dialog) => dialog.id !== id)),
};
