import { UserCancelDialogueError } from "#shared/errors.ts";
import { dialogPromisify } from "../base/dialogs/dialog-promisify.tsx";

/** Opens the import wizard in this window, and resolves when it has closed. */
export async function openImportDialog(): Promise<void> {
  const { ImportFlowDialog } = await import("./dialog/import-flow-dialog.tsx");
  await dialogPromisify.promisify(ImportFlowDialog)({}).catch(UserCancelDialogueError.swallow);
}
