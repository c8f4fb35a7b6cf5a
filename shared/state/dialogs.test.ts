/*
 * Sends dialog actions through the reducers and checks what each window then sees, how props
 * merge, and that a late report cannot reopen a closing dialog.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "../actions/create-action.ts";
import {
  closeAllDialogsByName,
  closeDialog,
  type DialogName,
  dialogOpened,
  handleShowDialog,
  updateDialogsByName,
} from "../actions/dialogs.ts";
import { dialogs, hasOpenedDialogsSelector, windowDialogsSelector } from "./dialogs.ts";
import { rootReducer } from "./root-reducer.ts";

const show = (requestId: string, dialog: DialogName, target: number | "all-windows", props = {}) =>
  handleShowDialog({ dialogData: { dialog, target, props }, requestMeta: { requestId } });

test("dialogs keep their order and their window, and changes reach those of a name", () => {
  // Each call starts from a fresh state, so its actions do not reach the other checks.
  const after = (...actions: Action[]) =>
    actions.reduce(rootReducer, rootReducer(undefined, { type: "START" }));
  const state = after(
    show("1", "OTPFlowDialog", 3, { user: { name: "ada", id: 1 }, list: [1, 2] }),
    show("2", "BlockAccess", "all-windows"),
    show("3", "OTPFlowDialog", 4),
    updateDialogsByName({ name: "OTPFlowDialog", props: { user: { id: 2 }, list: [3] } }),
  );
  const idsOf = (windowId: number) => windowDialogsSelector(state, windowId).map(([id]) => id);
  // Window 5 has no dialog of its own and sees only "2", which targets all windows.
  assert.deepEqual([idsOf(3), idsOf(4), idsOf(5)], [["1", "2"], ["2", "3"], ["2"]]);
  // Nested records merge, so the name stays while the id becomes 2, but a list is replaced whole.
  assert.deepEqual(state.dialogs[0]![1].props, { user: { name: "ada", id: 2 }, list: [3] });
  assert.equal(hasOpenedDialogsSelector(after(show("1", "LogOut", 3)), 4), false);

  const { dialogs: open } = state;
  // No "LogOut" dialog is open, so the very same array must come back, not an equal copy.
  assert.equal(dialogs(open, updateDialogsByName({ name: "LogOut", props: { a: 1 } })), open);
  // When several windows show the dialog, a slow one may report it as opened after another has begun to close it.
  const closing = [closeAllDialogsByName("OTPFlowDialog"), closeDialog("2"), dialogOpened("2")].reduce(
    dialogs,
    open,
  );
  assert.deepEqual(
    closing.map(([, entry]) => entry.state),
    ["closing", "closing", "closing"],
  );
});
