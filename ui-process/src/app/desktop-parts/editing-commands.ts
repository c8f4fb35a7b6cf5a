import type { MenuRole } from "#native/desktop-shell/menu.ts";

const editingCommands = ["undo", "redo", "cut", "copy", "paste", "delete", "selectAll"] as const;

export type EditingCommand = (typeof editingCommands)[number];

export const isEditingCommand = (role: MenuRole | undefined): role is EditingCommand =>
  editingCommands.some((command) => command === role);

/** A terminal keeps a selection of its own, which the browser knows nothing of. */
export const selectAllInTerminal = () => void dispatchEvent(new Event("vellmar:selectAll"));

/**
 * Runs a command that was chosen in a menu on what had the focus before that menu. Where nothing had it, this does
 * nothing, as the system's own menu would.
 */
export async function runEditingCommand(command: EditingCommand): Promise<void> {
  // The menu gives the focus back once it has closed.
  await new Promise((resolve) => setTimeout(resolve));
  if (command === "selectAll") selectAllInTerminal();
  if (command === "paste") document.execCommand("insertText", false, await navigator.clipboard.readText());
  else document.execCommand(command);
}
