import { windowDialogsSelector } from "#shared/state/dialogs.ts";
import { Dialog } from "../../base/dialogs/dialog.tsx";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { dialogRegistry } from "./registry.ts";

/** Shows the dialogs that any process has asked this window for. */
export function DialogsManager() {
  const dialogs = useSelectorWithWindowId(windowDialogsSelector);
  return dialogs
    .filter(([, { options }]) => !options.isDrawnByAsker)
    .map(([requestId, entry]) => <Dialog key={requestId} entry={entry} registry={dialogRegistry} />);
}
