import type { ActionMeta } from "./create-action.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";
import { callRequest, dispatchRequest, type Workflow, type WorkflowRunner } from "./requests.ts";

/** The name for a dialog that a window renders itself, so that no other code renders it. */
export const PROMISED_DIALOG = "promisify";

/** Each of these needs an entry in the windows' `dialogRegistry`. */
export type RegisteredDialogName =
  | "AddSecondDeviceDialog"
  | "BlockAccess"
  | "ChangeVault"
  | "ConfirmOpenLink"
  | "CreateAccountDialog"
  | "DecryptionKeyNotFoundDialog"
  | "EnableSharingDialog"
  | "EnterprisePlanDialog"
  | "FreeFeatures"
  | "FullScreenWelcomeFlow"
  | "GrantVaultsAccess"
  | "ImportFlowDialog"
  | "InviteMembersOnboardingStep"
  | "InvitePeopleDialog"
  | "JoinSharedTerminal"
  | "KeyloomAddFIDO2DeviceDialog"
  | "KeyloomCompleteSetupDialog"
  | "KeyloomDeleteDialog"
  | "KeyloomSetupDeviceDialog"
  | "KeyloomSetupDialog"
  | "LogOut"
  | "MigrateToNewCryptoSystemScreen"
  | "OTPFlowDialog"
  | "RecordsUnreachable"
  | "ShareAndInvite"
  | "ShareEntities"
  | "SignInScreen"
  | "WhatsNewAnnouncementDialog";

export type DialogName = RegisteredDialogName | typeof PROMISED_DIALOG;

/** Asks a window, or all of them, to show the dialog of this name. */
export interface DialogRequest {
  dialog: DialogName;
  target: number | "all-windows";
  props?: Record<string, unknown>;
  options?: { closeOnBackdropClick?: boolean; [option: string]: unknown };
}

/** `success` carries the dialog's result, `failure` the user's cancellation. */
export const showDialogImpl = createRequest<DialogRequest, unknown>("SHOW_DIALOG");
export const handleShowDialog = createAction<{ dialogData: DialogRequest; requestMeta: ActionMeta }>(
  "HANDLE_SHOW_DIALOG",
);
/** Merged into the properties of every open dialog of that name. */
export const updateDialogsByName = createAction<{ name: DialogName; props: Record<string, unknown> }>(
  "UPDATE_DIALOGS_BY_NAME_PROPS",
);

// These three name the dialog by the id of its request.
export const dialogOpened = createAction<string>("DIALOG_OPENED");
export const closeDialog = createAction<string>("CLOSE_DIALOG");
export const destroyDialog = createAction<string>("DESTROY_DIALOG");

export const closeAllDialogsByName = createAction<DialogName>("CLOSE_ALL_DIALOGS_BY_NAME");

/** Rejects with `UserCancelDialogueError` when the user closes the dialog without an answer. */
export function showDialog<Result>(runner: WorkflowRunner, request: DialogRequest): Promise<Result> {
  return dispatchRequest(runner, showDialogImpl, request) as Promise<Result>;
}

export function* callShowDialog<Result>(request: DialogRequest): Workflow<Result> {
  return (yield* callRequest(showDialogImpl, request)) as Result;
}
