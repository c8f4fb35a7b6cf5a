/** What the button of an in-app message does. The server's actions are links of a scheme of their own. */
export const MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO = "vellmar-message://migrate-to-new-crypto";
export const MESSAGE_ACTION_KEX = "vellmar-message://kex";
export const MESSAGE_ACTION_CES_SURVEY = "vellmar-message://ces-survey";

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
