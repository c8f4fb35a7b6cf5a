import { LinkClosedError, type Remote } from "#shared/link/link.ts";
import type { DesktopShell } from "./desktop-shell.ts";
import type { FileChoice } from "./file-choice.ts";
import type { MessageBox, MessageBoxPlace } from "./message-box.ts";
import type { PageForShell } from "./page-contract.ts";

/** The page that shows a single dialog when there is no parent window. */
const dialogPage = "ui-process/src/app/desktop-dialogs/main.html";
const messageBoxSize = { width: 480, height: 320 };
const fileChooserSize = { width: 820, height: 560 };

export async function showMessageBox(
  shell: DesktopShell,
  box: MessageBox,
  place: MessageBoxPlace = {},
): Promise<number> {
  const answer = await showInPage(shell, place, messageBoxSize, (page, id) => page.showMessageBox(box, id));
  return answer ?? box.cancelId ?? box.buttons.length - 1;
}

/** Asks for existing files or folders, or for the name of a file to save. Returns undefined when cancelled. */
export async function chooseFiles(
  shell: DesktopShell,
  choice: FileChoice,
  place: MessageBoxPlace = {},
): Promise<string[] | undefined> {
  return showInPage(shell, place, fileChooserSize, (page, id) => page.chooseFiles(choice, id));
}

/** Returns undefined if the dialog is withdrawn, or its page closes, before it is answered. */
async function showInPage<Answer>(
  shell: DesktopShell,
  { windowId, signal }: MessageBoxPlace,
  size: { width: number; height: number },
  show: (page: Remote<PageForShell>, id: string) => Promise<Answer>,
): Promise<Answer | undefined> {
  signal?.throwIfAborted();
  const parent = shell.windows.find(({ id }) => id === windowId);
  const window = parent ?? shell.openWindow({ page: dialogPage, query: { type: "dialog" }, bounds: size });
  if (!parent) window.onConnected(() => {});
  const id = crypto.randomUUID();
  try {
    const page = await window.page;
    const taken = Promise.withResolvers<undefined>();
    const takeAway = () => {
      page.closeDialog(id).catch(() => {});
      taken.resolve(undefined);
    };
    signal?.addEventListener("abort", takeAway);
    const answer = await Promise.race([show(page, id), taken.promise]);
    signal?.removeEventListener("abort", takeAway);
    return answer;
  } catch (error) {
    if (!window.isClosed && !(error instanceof LinkClosedError)) throw error;
    return undefined;
  } finally {
    if (!parent) await window.close();
  }
}
