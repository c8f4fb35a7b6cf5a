import * as promisedDialogs from "../../base/dialogs/promised-dialogs.ts";
import { dialogRegistry } from "./registry.ts";

declare global {
  /** For whoever tests a running window, as `storeForUi`. */
  var dialogsForUi: { registry: typeof dialogRegistry } & typeof promisedDialogs;
}

globalThis.dialogsForUi = { registry: dialogRegistry, ...promisedDialogs };
