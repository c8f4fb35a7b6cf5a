import {
  MESSAGE_ACTION_CES_SURVEY,
  MESSAGE_ACTION_KEX,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
} from "../state/in-app-messages.ts";

/** The name that analytics has for what the button of an in-app message does. */
export function getInAppMessageAnalyticsAction(action: string | null | undefined): string | null {
  switch (action) {
    case MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO:
      return "NewEncryption";
    case MESSAGE_ACTION_CES_SURVEY:
      return "Customer Experience Survey";
    case MESSAGE_ACTION_KEX:
      return "Confirm Access";
    default:
      return null;
  }
}
