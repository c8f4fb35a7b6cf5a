import { getPressedKey } from "../../base/shortcuts/pressed-key.ts";
import { M_CMD, M_NONE, M_SHIFT_CMD, modifierKeys } from "../selection/modifier-keys.ts";
import { Direction } from "../selection/selection-state.ts";

export type GridCommand =
  | Exclude<Direction, "NoDirection">
  | "space"
  | "selectAll"
  | "undo"
  | "redo"
  | "clear"
  | "enter"
  | "edit"
  | "delete"
  | "tab";

/** Keys that keep their meaning whatever is held with them, but for Alt. */
const withAnyModifier: Record<string, GridCommand> = {
  arrowright: Direction.Right,
  arrowleft: Direction.Left,
  arrowdown: Direction.Down,
  arrowup: Direction.Up,
  " ": "space",
};

const byModifiers: Record<number, Record<string, GridCommand>> = {
  [M_NONE]: { escape: "clear", e: "edit", delete: "delete", tab: "tab" },
  [M_CMD]: { a: "selectAll", z: "undo" },
  [M_SHIFT_CMD]: { z: "redo" },
};

/** What a key press asks of a grid, if anything. */
export function commandOfKey(event: KeyboardEvent): GridCommand | undefined {
  // An Enter that is still held after it has closed a form must not open the selected records.
  if (event.key === "Enter") return event.repeat ? undefined : "enter";
  if (event.altKey) return undefined;
  const key = getPressedKey(event);
  return withAnyModifier[key] ?? byModifiers[modifierKeys(event)]?.[key];
}
