import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WindowState } from "#native/desktop-shell/browser/browser-page.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { WindowStateKeeper } from "./window-state-keeper.ts";

test("the first window is maximised again if the last one was, and can go back to its former size", (t) => {
  const keeper = new WindowStateKeeper(temporaryFolder(t));
  const open = (isFirst: boolean) => {
    const states: WindowState[] = [];
    const setState = async (state: WindowState) => void states.push(state);
    const workArea = { x: 0, y: 0, width: 1600, height: 1000 };
    const window = Object.assign(new EventEmitter(), { states, setState, workArea });
    keeper.manage(window as unknown as ShellWindow, isFirst);
    return window;
  };
  const bounds = { x: 60, y: 40, width: 900, height: 640 };
  const window = open(true);
  window.emit("moved", { bounds, state: "normal" });
  // Moved to a second screen, right of the first, and maximised there.
  window.workArea.x = 1600;
  window.emit("moved", { bounds: window.workArea, state: "maximized" });
  assert.deepEqual(keeper.savedBounds, { ...bounds, x: 1600, y: 0, isMaximized: true });
  assert.deepEqual([open(true).states, open(false).states], [["maximized"], []]);
  window.emit("moved", { bounds, state: "normal" });
  assert.deepEqual(open(true).states, []);
});
