import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";

export const MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO = "vellmar-message://migrate-to-new-crypto";
/** A new member of the team waits for access to its vaults. */
export const MESSAGE_ACTION_KEX = "vellmar-message://kex";
export const MESSAGE_ACTION_CES_SURVEY = "vellmar-message://ces-survey";
export const LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED = "LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED";
export const LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS = "LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS";

/** The one message that is never stored, because it only holds while the program runs. */
export const TRANSIENT_MESSAGE_ID = "ssl-verification-failed";

export const MIGRATION_DIALOG = "MigrateToNewCryptoSystemScreen";

/** A notice of the bell list, under the names that the cloud service uses. */
export interface InAppMessage {
  id: string | number;
  is_seen: boolean;
  title?: string;
  body?: string;
  button_name?: string;
  action?: string;
  type?: string;
  is_dismissible?: boolean;
  force_to_do_action?: boolean;
  created_at?: Date;
  source?: "local" | "server";
  local_id?: number;
  /** It pops up by itself until it has been seen. */
  instant?: boolean;
  /** The user has removed it, but the service may go on sending it. */
  dismissed?: boolean;
  message_attributes?: {
    user_pk?: number;
    user_email?: string;
    full_name?: string;
    number_of_reminders?: number;
  };
  [field: string]: unknown;
}

export interface InAppMessagesState {
  objects: InAppMessage[];
  meta: { dot_type: string | null };
}

type MessageId = InAppMessage["id"];

export const initInAppMessages = createRequest<void, Partial<InAppMessagesState>>("INIT_IN_APP_MESSAGES");
export const getInAppMessages = createRequest<void, Partial<InAppMessagesState>>("GET_IN_APP_MESSAGES");
/** A message replaces a listed one with the same id, so a repeated notice is listed once. */
export const addLocalInAppMessage = createRequest<InAppMessage, InAppMessage>("ADD_LOCAL_IN_APP_MESSAGE");
export const markAsSeen = createRequest<MessageId, MessageId>("MARK_AS_READ");
export const removeInAppMessages = createRequest<MessageId[], MessageId[]>("REMOVE_IN_APP_MESSAGES");
export const inAppMessageDetailsPressed = createAction<{
  teamMemberID?: string;
  messageAction?: string;
  auto?: boolean;
}>("IN_APP_MESSAGE_DETAILS_PRESSED");
export const inAppMessageListScreenOpened = createAction("IN_APP_MESSAGE_LIST_SCREEN_OPENED");
export const getInAppMessagesOnPushNotification = createAction("GET_IN_APP_MESSAGES_ON_PUSH_NOTIFICATION");
export const showFullScreenInAppMessages = createAction<InAppMessage[]>("SHOW_FULL_SCREEN_IN_APP_MESSAGES");

const initialState: InAppMessagesState = { objects: [], meta: { dot_type: null } };

const merge = (state: InAppMessagesState, { payload }: { payload: Partial<InAppMessagesState> }) => ({
  objects: payload.objects ?? state.objects,
  meta: payload.meta ?? state.meta,
});

export const inAppMessages = createReducer(initialState, (builder) =>
  builder
    .addCase(initInAppMessages.success, merge)
    .addCase(getInAppMessages.success, merge)
    .addCase(addLocalInAppMessage.success, (state, { payload: message }) => {
      const index = state.objects.findIndex(({ id }) => id === message.id);
      if (index === -1) state.objects.push(message);
      else state.objects[index] = message;
    })
    .addCase(markAsSeen.success, (state, { payload: id }) => {
      for (const message of state.objects) if (message.id === id) message.is_seen = true;
    })
    .addCase(removeInAppMessages.success, (state, { payload: ids }) => {
      state.objects = state.objects.filter(({ id }) => !ids.includes(id));
    }),
);
