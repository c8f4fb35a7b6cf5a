import { windowDialogsSelector } from "#shared/state/dialogs.ts";
import { useSelectorWithWindowId } from "../kit/window-parts/use-selector-with-window-id.ts";
import { Dialog } from "./dialog.tsx";

/** Shows the dialogs that any process has asked this window for. */
export function DialogsManager() {
  const dialogs = useSelectorWithWindowId(windowDialogsSelector);
  return dialogs
    .filter(([, { options }]) => !options.isDrawnByAsker)
    .map(([requestId, entry]) => <Dialog key={requestId} entry={entry} />);
}
