import * as promisedDialogs from "../../base/dialogs/promised-dialogs.ts";
import { dialogRegistry } from "./registry.ts";

declare global {
  /** For tests of a running window, like `storeForUi`. */
  var dialogsForUi: { registry: typeof dialogRegistry } & typeof promisedDialogs;
}

globalThis.dialogsForUi = { registry: dialogRegistry, ...promisedDialogs };
