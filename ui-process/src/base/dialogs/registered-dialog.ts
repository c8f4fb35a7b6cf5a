import type { ComponentType } from "react";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";

export interface RegisteredDialog {
  /** Loads the component, which gets the request's props and `DialogProps`. */
  // biome-ignore lint/suspicious/noExplicitAny: each dialog has props of its own
  load: () => Promise<ComponentType<any>>;
  /** The dialog fades in and out by itself and reports the end of each fade, as `useFadeIn` does. */
  animated?: boolean;
  /** Escape cancels the dialog, unless its request says otherwise. */
  closeOnEscape?: boolean;
  /** The dialog renders its own `KitDialog`, so it is not wrapped in a modal. */
  kit?: boolean;
}

export type DialogRegistry = Record<string, RegisteredDialog>;

/** A dialog that cannot be loaded counts as cancelled, and the reason is logged. */
export async function loadRegisteredDialog(registry: DialogRegistry, name: string) {
  try {
    const dialog = registry[name];
    if (!dialog) throw new Error("There is no dialog of this name.");
    return await dialog.load();
  } catch (error) {
    logger.exception(`The dialog "${name}" cannot be shown`, error);
    throw new UserCancelDialogueError();
  }
}
