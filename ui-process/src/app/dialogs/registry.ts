import { type DialogRegistry, loadRegisteredDialog } from "../../base/dialogs/registered-dialog.ts";

/** The dialogs that any process can request by name. Add a line here for each new one. */
export const dialogRegistry: DialogRegistry = {
  BlockAccess: { load: async () => (await import("../../sign-in/block-access.tsx")).BlockAccess },
  ChangeVault: {
    load: async () => (await import("../../vaults/change-vault/change-vault.tsx")).ChangeVault,
    kit: true,
  },
  ConfirmOpenLink: { load: async () => (await import("./confirm-open-link.tsx")).ConfirmOpenLink },
  CreateAccountDialog: {
    load: async () => (await import("../../sign-in/create-account/account-dialogs.tsx")).CreateAccountDialog,
    animated: true,
  },
  FreeFeatures: {
    load: async () => (await import("../../sign-in/create-account/account-dialogs.tsx")).FreeFeatures,
    animated: true,
  },
  FullScreenWelcomeFlow: {
    load: async () => (await import("../../welcome/full-screen-welcome-flow.tsx")).FullScreenWelcomeFlow,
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

export const loadDialog = (name: string) => loadRegisteredDialog(dialogRegistry, name);
