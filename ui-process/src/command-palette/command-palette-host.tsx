import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { CommandPaletteFilter } from "#shared/records/list-constants.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { useShortcutCallbacks } from "../base/shortcuts/use-shortcut-callbacks.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { requestCommandPaletteToggle, toggleCommandPaletteSelector } from "./palette-state.ts";

const CommandPalette = loadOnFirstUse(async () => (await import("./command-palette.tsx")).CommandPalette);

/** The place of the palette in a window, and its two shortcuts. */
export function CommandPaletteHost() {
  const dispatch = useDispatch();
  const { isOpen, filter, userInput } = useSelector(toggleCommandPaletteSelector);
  const hasDialog = useSelectorWithWindowId(hasOpenedDialogsSelector);
  useShortcutCallbacks({
    openCommandPalette: () => dispatch(requestCommandPaletteToggle({})),
    openJumpTo: () => dispatch(requestCommandPaletteToggle({ filter: CommandPaletteFilter.JUMP_TO })),
  });
  // A dialog that comes later needs the keyboard, too.
  useEffect(() => {
    if (isOpen && hasDialog) dispatch(requestCommandPaletteToggle({ isOpen: false }));
  }, [isOpen, hasDialog, dispatch]);
  return isOpen && !hasDialog && <CommandPalette filter={filter} userInput={userInput} />;
}
