import type { KeyboardEvent } from "react";
import type { Direction } from "#shared/split-view/node-rects.ts";
import { shortcutsBinder } from "../../base/shortcuts/shortcuts-binder.ts";

const directions: Record<string, Direction> = { "↑": "upper", "↓": "lower", "←": "left", "→": "right" };

/** A capture-phase handler for the shortcuts that move the focus inside a workspace. */
export const onMoveWorkspaceFocus = (move: (direction: Direction) => void) => (event: KeyboardEvent) => {
  const shortcut = shortcutsBinder.getBoundShortcutFromEvent(event);
  if (shortcut?.type !== "moveWorkspaceFocus") return;
  event.preventDefault();
  move(directions[shortcut.args[0]!]!);
};
