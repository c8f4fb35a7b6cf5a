import * as promisedDialogs from "../../base/dialogs/promised-dialogs.ts";
import type { DialogRegistry } from "../../base/dialogs/registered-dialog.ts";
import { dialogRegistry } from "./registry.ts";

declare global {
  /** For tests of a running window, like `storeForUi`. */
  var dialogsForUi: { registry: DialogRegistry } & typeof promisedDialogs;
}

globalThis.dialogsForUi = { registry: dialogRegistry, ...promisedDialogs };
