import type { ComponentType } from "react";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";

export interface RegisteredDialog {
  /** Takes the props of the request and those of `DialogProps`. */
  // biome-ignore lint/suspicious/noExplicitAny: each dialog has props of its own
  load: () => Promise<ComponentType<any>>;
  /** Fades in and out by itself and tells when it stands and when it has gone, as `useFadeIn` does. */
  animated?: boolean;
  /** Draws its own `KitDialog` instead of standing in a modal of the window. */
  kit?: boolean;
}

/** The dialogs that any process can ask for by name. Whoever builds one adds its line. */
export const dialogRegistry: Record<string, RegisteredDialog> = {
  BlockAccess: { load: async () => (await import("../../sign-in/block-access.tsx")).BlockAccess },
  ConfirmOpenLink: { load: async () => (await import("./confirm-open-link.tsx")).ConfirmOpenLink },
  CreateAccountDialog: {
    load: async () => (await import("../../sign-in/create-account/account-dialogs.tsx")).CreateAccountDialog,
    animated: true,
  },
  FreeFeatures: {
    load: async () => (await import("../../sign-in/create-account/account-dialogs.tsx")).FreeFeatures,
    animated: true,
  },
  LogOut: { load: async () => (await import("../../sign-in/log-out/log-out.tsx")).LogOut, animated: true },
  RecordsUnreachable: {
    load: async () => (await import("./records-unreachable.tsx")).RecordsUnreachable,
  },
  SignInScreen: {
    load: async () => (await import("../../sign-in/sign-in-screen.tsx")).SignInScreen,
    animated: true,
  },
};

/** A dialog that cannot be shown counts as cancelled; why is reported here. */
export async function loadDialog(name: string): Promise<Awaited<ReturnType<RegisteredDialog["load"]>>> {
  try {
    const dialog = dialogRegistry[name];
    if (!dialog) throw new Error("There is no dialog of this name.");
    return await dialog.load();
  } catch (error) {
    logger.exception(`The dialog "${name}" cannot be shown`, error);
    throw new UserCancelDialogueError();
  }
}
