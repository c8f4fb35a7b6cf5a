import type { RegisteredDialogName } from "#shared/actions/dialogs.ts";
import { loadRegisteredDialog, type RegisteredDialog } from "../../base/dialogs/registered-dialog.ts";

/** The dialogs that any process can request by name. */
export const dialogRegistry: Record<RegisteredDialogName, RegisteredDialog> = {
  AddSecondDeviceDialog: {
    load: async () => (await import("../../account/add-second-device-dialog.tsx")).AddSecondDeviceDialog,
    kit: true,
  },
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
  DecryptionKeyNotFoundDialog: {
    load: async () =>
      (await import("../../account/decryption-key-not-found-dialog.tsx")).DecryptionKeyNotFoundDialog,
  },
  EnableSharingDialog: {
    load: async () => (await import("../../team/enable-sharing-dialog.tsx")).EnableSharingDialog,
    animated: true,
  },
  EnterprisePlanDialog: {
    load: async () => (await import("../../enterprise/enterprise-plan-dialog.tsx")).EnterprisePlanDialog,
  },
  FreeFeatures: {
    load: async () => (await import("../../sign-in/create-account/account-dialogs.tsx")).FreeFeatures,
    animated: true,
  },
  FullScreenWelcomeFlow: {
    load: async () => (await import("../../welcome/full-screen-welcome-flow.tsx")).FullScreenWelcomeFlow,
  },
  GrantVaultsAccess: {
    load: async () => (await import("../../team/grant-access/grant-vaults-access.tsx")).GrantVaultsAccess,
    animated: true,
    closeOnEscape: true,
  },
  ImportFlowDialog: {
    load: async () => (await import("../../import/dialog/import-flow-dialog.tsx")).ImportFlowDialog,
  },
  InviteMembersOnboardingStep: {
    load: async () =>
      (await import("../../team/invites/invite-members-onboarding-step.tsx")).InviteMembersOnboardingStep,
    closeOnEscape: true,
  },
  InvitePeopleDialog: {
    load: async () => (await import("../../team/invites/invite-people-dialog.tsx")).InvitePeopleDialog,
    animated: true,
    closeOnEscape: true,
  },
  JoinSharedTerminal: {
    load: async () => (await import("../../sharing/join-shared-terminal.tsx")).JoinSharedTerminal,
  },
  KeyloomAddFIDO2DeviceDialog: {
    load: async () =>
      (await import("../../keyloom/security-keys/add-fido2-device-dialog.tsx")).KeyloomAddFIDO2DeviceDialog,
  },
  KeyloomCompleteSetupDialog: {
    load: async () =>
      (await import("../../keyloom/setup/complete-setup-dialog.tsx")).KeyloomCompleteSetupDialog,
  },
  KeyloomDeleteDialog: {
    load: async () => (await import("../../keyloom/delete-dialog.tsx")).KeyloomDeleteDialog,
  },
  KeyloomSetupDeviceDialog: {
    load: async () => (await import("../../keyloom/setup/setup-device-dialog.tsx")).KeyloomSetupDeviceDialog,
  },
  KeyloomSetupDialog: {
    load: async () => (await import("../../keyloom/setup/setup-dialog.tsx")).KeyloomSetupDialog,
  },
  LogOut: { load: async () => (await import("../../sign-in/log-out/log-out.tsx")).LogOut, animated: true },
  MigrateToNewCryptoSystemScreen: {
    load: async () =>
      (await import("../../account/migration/migrate-to-new-crypto-system-screen.tsx"))
        .MigrateToNewCryptoSystemScreen,
    animated: true,
  },
  OTPFlowDialog: {
    load: async () => (await import("../../account/two-factor/otp-flow-dialog.tsx")).OTPFlowDialog,
    kit: true,
  },
  RecordsUnreachable: {
    load: async () => (await import("./records-unreachable.tsx")).RecordsUnreachable,
  },
  ShareAndInvite: {
    load: async () => (await import("../../team/sharing/share-and-invite.tsx")).ShareAndInvite,
    animated: true,
    closeOnEscape: true,
  },
  ShareEntities: {
    load: async () => (await import("../../team/sharing/share-entities.tsx")).ShareEntities,
    animated: true,
    closeOnEscape: true,
  },
  SignInScreen: {
    load: async () => (await import("../../sign-in/sign-in-screen.tsx")).SignInScreen,
    animated: true,
  },
  WhatsNewAnnouncementDialog: {
    load: async () =>
      (await import("../../messages/whats-new/whats-new-announcement-dialog.tsx")).WhatsNewAnnouncementDialog,
  },
};

export const loadDialog = (name: RegisteredDialogName) => loadRegisteredDialog(dialogRegistry, name);
